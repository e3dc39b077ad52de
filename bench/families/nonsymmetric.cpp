// Hessenberg and triangular operands come from full random ones: a random Hessenberg matrix deflates far too
// easily.
#include "routines.hpp"

extern "C" void dgehrd_(), dorghr_(), dhseqr_(), dtrevc_(), dgeev_(), dtrsyl_(), dgeqrf_(), dgghrd_(),
    dhgeqz_(), dtgevc_(), dggev_();

namespace {

// A and B, the vectors U and V, and the eigenvalues in d, e and tau.
void full(Problem& p) {
  // Shapes every operand that the routines here may ask for, so that the later set-ups only have
  // to transform them.
  const int n = p.size.m;
  for (Operand* x : {&p.a, &p.b}) *x = random_matrix(n, n);
  for (Operand* x : {&p.u, &p.v}) *x = Operand(n, n);
  for (Operand* x : {&p.d, &p.e, &p.tau}) *x = Operand(n);
  // One workspace for the set-ups and the timed calls, 25000 numbers for n = 100.
  p.work.resize(p.lwork = 200 * n + 5000);
}
void hessenberg(Problem& p) {
  full(p);
  by_address(dgehrd_, M, &one, M, MATRIX(a), ARRAY(tau), WORK, &info);
  // dgehrd leaves its reflectors below the subdiagonal of a. They are copied first, as dorghr
  // turns them into the orthogonal matrix in place.
  p.v = p.a;
  by_address(dorghr_, M, &one, M, MATRIX(v), ARRAY(tau), WORK, &info);
  p.u = p.v;
}
void schur(Problem& p) {
  hessenberg(p);
  // Makes a quasi-triangular and multiplies the rotations into v. Then u gets the same vectors, as
  // dtrevc may transform back from both sides.
  by_address(dhseqr_, "S", "V", M, &one, M, MATRIX(a), ARRAY(d), ARRAY(e), MATRIX(v), WORK, &info);
  p.u = p.v;
}
void two_schur_forms(Problem& p) {
  schur(p);
  // The second schur overwrites a, so the first form is kept aside and becomes b. The right-hand
  // side of the equation is u.
  const Operand first = p.a;
  schur(p);
  p.u = random_matrix(p.size.m, p.size.m), p.b = first;
}
void triangular_b(Problem& p) {
  full(p);
  // dgghrd expects b to be triangular already. The orthogonal factor is not applied to a, which is
  // a random matrix either way.
  by_address(dgeqrf_, M, M, MATRIX(b), ARRAY(tau), WORK, &info);
}
void hessenberg_pencil(Problem& p) {
  triangular_b(p);
  // With "I" both u and v start as the identity and collect the transformations.
  by_address(dgghrd_, "I", "I", M, &one, M, MATRIX(a), MATRIX(b), MATRIX(u), MATRIX(v), &info);
}
void schur_pencil(Problem& p) {
  hessenberg_pencil(p);
  // With "N" twice the vectors stay out of it, so u and v remain as dgghrd left them.
  by_address(dhgeqz_, "S", "N", "N", M, &one, M, MATRIX(a), MATRIX(b), ARRAY(d), ARRAY(e), ARRAY(tau),
             MATRIX(u), MATRIX(v), WORK, &info);
}

// Marks for renewal only after Make is done, so that each call starts from the finished operands
// and not from a step on the way to them.
template <void (*Make)(Problem&)>
void from(Problem& p) {
  Make(p);
  p.renewed({&p.a, &p.b, &p.u, &p.v});
}

// Takes the number of vectors found, and stands in for the selection too, which is not read when
// all vectors are asked for.
std::int32_t found;
double scale;

// clang-format off
const Family family{
    {"dgehrd", {{}, from<full>, CALL(dgehrd, M, &one, M, MATRIX(a), ARRAY(tau), WORK, &info)}},
    {"dhseqr", {{"SE", "VN"}, from<hessenberg>, CALL(dhseqr, L(0), L(1), M, &one, M, MATRIX(a), ARRAY(d), ARRAY(e), MATRIX(v), WORK, &info)}},
    {"dtrevc", {{"RL", "BA"}, from<schur>, CALL(dtrevc, L(0), L(1), &found, M, MATRIX(a), MATRIX(u), MATRIX(v), M, &found, p.work.data(), &info)}},
    {"dgeev",  {{"NV", "VN"}, from<full>, CALL(dgeev, L(0), L(1), M, MATRIX(a), ARRAY(d), ARRAY(e), MATRIX(u), MATRIX(v), WORK, &info)}},
    {"dtrsyl", {{"NT", "NT"}, from<two_schur_forms>, CALL(dtrsyl, L(0), L(1), &one, M, M, MATRIX(a), MATRIX(b), MATRIX(u), &scale, &info)}},
    {"dgghrd", {{"VN", "VN"}, from<triangular_b>, CALL(dgghrd, L(0), L(1), M, &one, M, MATRIX(a), MATRIX(b), MATRIX(u), MATRIX(v), &info)}},
    {"dhgeqz", {{"SE", "VN", "VN"}, from<hessenberg_pencil>, CALL(dhgeqz, L(0), L(1), L(2), M, &one, M, MATRIX(a), MATRIX(b), ARRAY(d), ARRAY(e), ARRAY(tau), MATRIX(u), MATRIX(v), WORK, &info)}},
    {"dtgevc", {{"RL", "BA"}, from<schur_pencil>, CALL(dtgevc, L(0), L(1), &found, M, MATRIX(a), MATRIX(b), MATRIX(u), MATRIX(v), M, &found, p.work.data(), &info)}},
    {"dggev",  {{"NV", "VN"}, from<full>, CALL(dggev, L(0), L(1), M, MATRIX(a), MATRIX(b), ARRAY(d), ARRAY(e), ARRAY(tau), MATRIX(u), MATRIX(v), WORK, &info)}},
};
// clang-format on

}  // namespace
