/*
 * Estimates the number of groups from the eigenvalues of a normalized graph Laplacian. The
 * affinities become the Laplacian, Jacobi rotations bring it to diagonal form, and the widest step
 * between the smallest sorted eigenvalues marks the count.
 */
import type { Matrix } from './distances.ts'

const MAX_SWEEPS = 100
const CONVERGED = 1e-10
const NEGLIGIBLE = 1e-14

/** A graph of k loosely linked groups has k small eigenvalues, and then a gap. */
export function eigengapEstimate(affinities: Matrix, maxK: number): { k: number; relativeGap: number } {
  const count = Math.min(maxK, affinities.length)
  if (count < 2) return { k: 1, relativeGap: 0 }
  const values = jacobiEigenvalues(normalizedLaplacian(affinities))
  // Eigenvalues 0, 0.05, 0.9 and 1 have gaps 0.05, 0.85 and 0.1. The widest is at index 1, so k is
  // 2. As there is one gap fewer than values, k is at most count - 1.
  const gaps = values.slice(1, count).map((value, i) => value - values[i]!)
  const gap = Math.max(...gaps)
  return { k: gaps.indexOf(gap) + 1, relativeGap: gap / (values.at(-1)! - values[0]! || 1) }
}

function normalizedLaplacian(affinities: Matrix): Matrix {
  // A row whose sum isn't positive gets scale 0, which avoids a division by zero.
  const scale = affinities
    .map(row => row.reduce((sum, value) => sum + value, 0))
    .map(degree => (degree > 0 ? 1 / Math.sqrt(degree) : 0))
  return affinities.map((row, i) => row.map((value, j) => Number(i === j) - scale[i]! * scale[j]! * value))
}

/** Ascending. */
export function jacobiEigenvalues(symmetric: Matrix): number[] {
  // The rotations write in place, so they work on a copy.
  const m = symmetric.map(row => [...row])
  const offDiagonal = () =>
    m.flatMap((row, i) => row.slice(i + 1)).reduce((sum, value) => sum + value ** 2, 0)
  for (let sweep = 0; sweep < MAX_SWEEPS && offDiagonal() >= CONVERGED; sweep++) {
    for (let p = 0; p < m.length; p++) {
      // Skipping tiny elements saves work, and keeps rotate from dividing by a pq of 0.
      for (let q = p + 1; q < m.length; q++) if (Math.abs(m[p]![q]!) >= NEGLIGIBLE) rotate(m, p, q)
    }
  }
  return m.map((row, i) => row[i]!).sort((a, b) => a - b)
}

/** Makes the element at p, q zero. */
function rotate(m: Matrix, p: number, q: number): void {
  const [rowP, rowQ] = [m[p]!, m[q]!]
  // These are read before anything is written, because the closing formulas need the old values.
  const [pp, qq, pq] = [rowP[p]!, rowQ[q]!, rowP[q]!]
  const theta = (qq - pp) / (2 * pq)
  // The smaller root keeps the rotation within 45 degrees, which lets the sweeps converge. For
  // [[2, -1], [-1, 2]] theta is 0 and t is 1, and the diagonal becomes 3 and 1.
  const t = (theta < 0 ? -1 : 1) / (Math.abs(theta) + Math.sqrt(theta ** 2 + 1))
  const c = 1 / Math.sqrt(t ** 2 + 1)
  const s = t * c
  for (let g = 0; g < m.length; g++) {
    if (g === p || g === q) continue
    const gp = rowP[g]!
    const gq = rowQ[g]!
    // Row and column are written together, so the matrix stays symmetric.
    m[g]![p] = rowP[g] = c * gp - s * gq
    m[g]![q] = rowQ[g] = s * gp + c * gq
  }
  rowP[p] = c * c * pp - 2 * s * c * pq + s * s * qq
  rowQ[q] = s * s * pp + 2 * s * c * pq + c * c * qq
  rowP[q] = rowQ[p] = 0
}
