/** An embedding as one signed byte a component. */
export interface QuantizedVector {
  scale: number
  data: Int8Array
}

export function quantizeVector(vector: ArrayLike<number>): QuantizedVector {
  let squares = 0
  let largest = 0
  for (let i = 0; i < vector.length; i++) {
    squares += vector[i]! ** 2
    largest = Math.max(largest, Math.abs(vector[i]!))
  }
  // A vector of zeros has no length; dividing by 1 instead keeps its components at 0 and not NaN.
  const norm = Math.sqrt(squares) || 1
  // The largest component becomes 127. For [3, 4] the unit vector is [0.6, 0.8], and 0.6 / 0.8 *
  // 127 rounds to 95.
  const scale = (largest / norm || 1) / 127
  const data = new Int8Array(vector.length)
  for (let i = 0; i < data.length; i++)
    data[i] = Math.max(-127, Math.min(127, Math.round(vector[i]! / norm / scale)))
  return { scale, data }
}

/** The scales cancel out, so only the bytes count. */
export function int8Cosine({ data: a }: QuantizedVector, { data: b }: QuantizedVector): number {
  let dot = 0
  let squaresA = 0
  let squaresB = 0
  for (let i = 0, length = Math.min(a.length, b.length); i < length; i++) {
    const x = a[i]!
    const y = b[i]!
    dot += x * y
    squaresA += x * x
    squaresB += y * y
  }
  // A vector of zeros resembles nothing, so it scores 0 where the division would give NaN.
  return squaresA && squaresB ? dot / Math.sqrt(squaresA * squaresB) : 0
}
