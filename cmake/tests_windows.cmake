# What the tests of the real DLL need beside it.
