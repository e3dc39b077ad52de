#define ERROR_LINK XERBLA
#define PROGRESS_LINK JORV_PROGRESS
#include "support/chain_host.hpp"
