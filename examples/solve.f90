! Solves three equations from Fortran:  gfortran solve.f90 $(pkg-config --libs qolt_native)
program solve
  implicit none
  external dgesv
  double precision :: a(3, 3) = reshape([2, 4, -2, 1, -6, 7, 1, 0, 2], [3, 3]), b(3) = [7, -8, 18]
  integer :: pivots(3), info
  call dgesv(3, 1, a, 3, pivots, b, 3, info)
  if (info /= 0) error stop
  print '(a, 3f4.1)', 'x =', b
end program
