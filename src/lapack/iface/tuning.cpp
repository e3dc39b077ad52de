#include "lapack/kernel/tuning/tuning.hpp"
#include "lapack/iface/border.hpp"

#ifdef _WIN32  // there the numerical routines alone are public
INTERNAL(ilaenv, 7)
#else
LAPACK(ilaenv, ILAENV, 7)
#endif
INTERNAL(iparmq, 7)
INTERNAL(ilaenv_steqr, 7)
INTERNAL(ilaenv_trtri, 7)
INTERNAL(ilaenv_getri, 7)
INTERNAL(ilaenv_sygst, 7)
