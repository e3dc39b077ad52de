#define ERROR_LINK XERBLA_
#define PROGRESS_LINK JORV_PROGRESS_
#include "support/chain_host.hpp"
