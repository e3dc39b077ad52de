# Solves three equations from Python, once the library is installed:  python3 solve.py
from ctypes import CDLL, byref, c_double, c_int

library = CDLL("libqolt_native.so.1")
library.ddot_.restype = c_double  # functions return an int unless told otherwise

n, one, info = c_int(3), c_int(1), c_int()
a = (c_double * 9)(2, 4, -2, 1, -6, 7, 1, 0, 2)  # column by column
b = (c_double * 3)(7, -8, 18)
pivots = (c_int * 3)()
library.dgesv_(byref(n), byref(one), a, byref(n), pivots, b, byref(n), byref(info))
if info.value != 0:
    raise SystemExit(f"dgesv: {info.value}")
print("x =", *b)
print("x'x =", library.ddot_(byref(n), b, byref(one), b, byref(one)))

# A letter is passed as b"N", and a NumPy array x of doubles as x.ctypes: in Fortran's order, order="F".
