#define ERROR_LINK xerbla_
#define PROGRESS_LINK jorv_progress_
#include "support/chain_host.hpp"
