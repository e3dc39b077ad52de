#define ERROR_LINK xerbla
#define PROGRESS_LINK jorv_progress
#include "support/chain_host.hpp"
