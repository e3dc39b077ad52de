// The sixteen routines that a card can do whole. Each takes the arguments of its namesake and describes the
// call.
#pragma once

#include "lapack/kernel/whole_matrix/whole_call.hpp"

namespace lapack::whole {

// --- the words of the table ---

constexpr idx options(char first, char second = 0) { return std::uint8_t(first) | std::uint8_t(second) << 8; }

// On the card it is part of a matrix of all_rows x all_columns.
inline Operand matrix(Travel travel, idx m, idx n, CMat a, idx all_rows, idx all_columns) {
  return {travel, const_cast<double*>(a.p), m, n, a.ld, card_ld(all_rows), card_ld(all_rows) * all_columns};
}
inline Operand changed(idx m, idx n, DMat a) { return matrix(Both, m, n, a, m, n); }
inline Operand given(idx n, CArray x) { return {Sent, const_cast<double*>(x.p), n, 1, n, n, n}; }
template <class T>
Operand result(idx n, Array<T> x, idx room = 0) {
  return {Returned, x.p, n, 1, n, n, max(n, room)};
}
template <class T>
Operand area(Array<T> work, idx length) {
  return {Returned, work.p, 1, 1, 1, 1, max(length, 1), length == -1};
}

// The three factorizations ask for more, and the host does what the card finds wrong.
inline Call factorization(idx n, Call call) {
  call.efficiency = 0.12 + 1.4e-5 * double(n), call.host_answers_complaints = true;
  return call;
}
// Reductions also wait for the card's memory, and iterations for their own last step.
inline Call reduction(Call call) {
  call.operations = 40;
  return call;
}
inline Call iteration(Call call) {
  call.operations = 400;
  return call;
}
inline Call padded(idx rows, idx columns, Call call) {
  call.padded_rows = rows, call.padded_columns = columns;
  return call;
}

// --- the table ---
// clang-format off

inline Call dpotrf(char uplo, idx n, DMat a) {
  Call call{"DPOTRF", n >= 6144, {options(uplo), n, card_ld(n)}, {changed(n, n, a)}};
  call.must_fit_usable_memory = true;
  return factorization(n, call);
}
// Beside a matrix that is not square, the identity would not stand on the diagonal.
inline Call dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  const idx rows = m == n ? round_up(m, 64) : m, columns = m == n ? rows : n;
  return factorization(n, padded(rows, columns,
         {"DGETRF", min(m, n) >= 8192, {rows, columns, card_ld(rows)},
          {matrix(Both, m, n, a, rows, columns), result(min(m, n), ipiv, rows)}}));
}
inline Call dgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  const idx rows = round_up(m, 64), columns = round_up(n, 64);
  return factorization(n, padded(rows, columns,
         {"DGEQRF", min(m, n) >= 8192, {rows, columns, card_ld(rows), lwork},
          {matrix(Both, m, n, a, rows, columns), result(min(m, n), tau, rows), area(work, lwork)}}));
}

inline Call ql_or_lq(const char* name, idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return {name, min(m, n) >= 2000, {m, n, card_ld(m), lwork},
          {changed(m, n, a), result(min(m, n), tau, m), area(work, lwork)}, 7};
}
inline Call dgeqlf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return ql_or_lq("DGEQLF", m, n, a, tau, work, lwork);
}
inline Call dgelqf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return ql_or_lq("DGELQF", m, n, a, tau, work, lwork);
}

inline Call product_with_q(const char* name, char side, char trans, idx m, idx n, idx k, CMat a, CArray tau,
                           DMat c, DArray work, idx lwork) {
  return {name, min(min(m, n), min(k, a.ld)) >= 2000,
          {options(side, trans), m, n, k, card_ld(a.ld), card_ld(m), lwork},
          {matrix(Sent, is(side, 'L') ? m : n, k, a, a.ld, k), given(k, tau), changed(m, n, c), area(work, lwork)},
          12};
}
inline Call dormqr(char side, char trans, idx m, idx n, idx k, CMat a, CArray tau, DMat c, DArray work, idx lwork) {
  return product_with_q("DORMQR", side, trans, m, n, k, a, tau, c, work, lwork);
}
inline Call dormql(char side, char trans, idx m, idx n, idx k, CMat a, CArray tau, DMat c, DArray work, idx lwork) {
  return product_with_q("DORMQL", side, trans, m, n, k, a, tau, c, work, lwork);
}
inline Call dorgqr(idx m, idx n, idx k, DMat a, CArray tau, DArray work, idx lwork) {
  return {"DORGQR", min(m, n) >= 2000, {m, n, k, card_ld(m), lwork},
          {changed(m, n, a), given(k, tau), area(work, lwork)}, 8};
}

inline Call dsytrd(char uplo, idx n, DMat a, DArray d, DArray e, DArray tau, DArray work, idx lwork) {
  return reduction({"DSYTRD", n >= 2000, {options(uplo), n, card_ld(n), lwork},
          {changed(n, n, a), result(n, d), result(n - 1, e), result(n - 1, tau), area(work, lwork)}, 9});
}
inline Call dsygst(idx itype, char uplo, idx n, DMat a, CMat b) {
  return {"DSYGST", min(n, b.ld) >= 2000, {itype, options(uplo), n, card_ld(n), card_ld(b.ld)},
          {changed(n, n, a), matrix(Sent, n, n, b, b.ld, n)}};
}
inline Call dsyevd(char jobz, char uplo, idx n, DMat a, DArray w, DArray work, idx lwork, Array<idx> iwork,
                   idx liwork) {
  return reduction({"DSYEVD", n >= 2000, {options(jobz, uplo), n, card_ld(n), lwork, liwork},
          {changed(n, n, a), result(n, w), area(work, lwork), area(iwork, liwork)}, 10});
}

inline Call dgehrd(idx n, idx ilo, idx ihi, DMat a, DArray tau, DArray work, idx lwork) {
  return reduction({"DGEHRD", n >= 2000, {n, ilo, ihi, card_ld(n), lwork},
          {changed(n, n, a), result(n - 1, tau), area(work, lwork)}, 8});
}
inline Call dorghr(idx n, idx ilo, idx ihi, DMat a, CArray tau, DArray work, idx lwork) {
  return {"DORGHR", n >= 2000, {n, ilo, ihi, card_ld(n), lwork},
          {changed(n, n, a), given(n - 1, tau), area(work, lwork)}, 8};
}
inline Call dgeev(char jobvl, char jobvr, idx n, DMat a, DArray wr, DArray wi, DMat vl, DMat vr, DArray work,
                  idx lwork) {
  const auto vectors = [&](char job, DMat v) { return matrix(Returned, is(job, 'V') ? n : 0, n, v, v.ld, n); };
  return iteration({"DGEEV", n >= 2000, {options(jobvl, jobvr), n, card_ld(n), card_ld(vl.ld), card_ld(vr.ld), lwork},
          {changed(n, n, a), result(n, wr), result(n, wi), vectors(jobvl, vl), vectors(jobvr, vr),
           area(work, lwork)}, 13});
}

inline Call dgebrd(idx m, idx n, DMat a, DArray d, DArray e, DArray tauq, DArray taup, DArray work, idx lwork) {
  const idx k = min(m, n);
  return reduction({"DGEBRD", k >= 2000, {m, n, card_ld(m), lwork},
          {changed(m, n, a), result(k, d, m), result(k - 1, e, m), result(k, tauq, m), result(k, taup, m),
           area(work, lwork)}, 10});
}
inline Call dgesvd(char jobu, char jobvt, idx m, idx n, DMat a, DArray s, DMat u, DMat vt, DArray work, idx lwork) {
  const idx k = min(m, n);
  const auto vectors = [&](char job, idx all) { return is(job, 'A') ? all : is(job, 'S') ? k : 0; };
  return iteration({"DGESVD", k >= 2000, {options(jobu, jobvt), m, n, card_ld(m), card_ld(u.ld), card_ld(vt.ld), lwork},
          {changed(m, n, a), result(k, s, m), matrix(Returned, m, vectors(jobu, m), u, u.ld, m),
           matrix(Returned, vectors(jobvt, n), n, vt, vt.ld, n), area(work, lwork)}, 13});
}

// clang-format on
}  // namespace lapack::whole
