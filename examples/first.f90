! The README's program in Fortran. The entries need no module and no interface block.
program first
    use, intrinsic :: iso_fortran_env, only: int64, real64
    implicit none
    external :: veldrisinit, veldris

    integer, parameter :: n = 3, mtype = -2
    integer :: ia(n + 1) = [1, 3, 5, 6], ja(5) = [1, 2, 2, 3, 3]
    real(real64) :: a(5) = [4, 1, -3, 2, 5], b(n) = [6, 1, 19], x(n)

    integer(int64) :: handle(64)
    integer :: iparam(64) = 0, perm(n), error
    real(real64) :: dparam(64)

    call veldrisinit(handle, mtype, 0, iparam, dparam, error)
    call veldris(handle, 1, 1, mtype, 13, n, a, ia, ja, perm, 1, iparam, 0, b, x, error, dparam)
    if (error /= 0) error stop "the solver failed"
    print "(a, 3f4.1)", "x =", x
    print "(a, i0)", "negative eigenvalues: ", iparam(23)

    if (.not. all(abs(x - [1, 2, 3]) < 1e-12) .or. iparam(23) /= 1) error stop "a wrong result"
    call veldris(handle, 1, 1, mtype, -1, n, a, ia, ja, perm, 1, iparam, 0, b, x, error, dparam)
end program
