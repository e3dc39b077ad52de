// Small services of the LAPACK routines.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack/kernel/auxiliary/machine.hpp"

namespace lapack {

// A := cto / cfrom * A on the entries that the storage type holds, without overflow on the way.
Info dlascl(char type, idx kl, idx ku, double cfrom, double cto, idx m, idx n, DMat a);

}  // namespace lapack
