import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// Two ONNX models of a few operators, written field by field. They run through the real library and tell tones
// apart, but not people.

const varint = (n: number): number[] => (n < 128 ? [n] : [(n & 127) | 128, ...varint(n >> 7)])

/** A field of a protocol buffer: a whole number, a text, or a nested message. */
function field(id: number, value: number | string | number[][]): number[] {
  if (typeof value === 'number') return [...varint(id << 3), ...varint(value)]
  const bytes = typeof value === 'string' ? [...Buffer.from(value)] : value.flat()
  return [...varint((id << 3) | 2), ...varint(bytes.length), ...bytes]
}

function node(operator: string, inputs: string[], output: string, attributes: Record<string, number[]> = {}) {
  return field(1, [
    ...inputs.map(name => field(1, name)),
    field(2, output),
    field(4, operator),
    ...Object.entries(attributes).map(([name, ints]) =>
      field(5, [field(1, name), ...ints.map(n => field(8, n)), field(20, 7)]),
    ),
  ])
}

function constant(name: string, values: number[]) {
  const bytes = [...new Uint8Array(Float32Array.from(values).buffer)]
  return field(5, [field(1, values.length), field(2, 1), field(8, name), field(9, [bytes])])
}

function model(graph: number[][], metadata: Record<string, string | number>): Uint8Array {
  const floats = (name: string) => [field(1, name), field(2, [field(1, [field(1, 1)])])]
  return Uint8Array.from(
    [
      field(1, 7),
      field(7, [...graph, field(2, 'tiny'), field(11, floats('x')), field(12, floats('y'))]),
      field(8, [field(2, 11)]),
      ...Object.entries(metadata).map(([key, value]) => field(14, [field(1, key), field(2, String(value))])),
    ].flat(),
  )
}

/** The mean spectrum, less its level. */
const embedding = model(
  [
    node('ReduceMean', ['x'], 'spectrum', { axes: [1] }),
    node('ReduceMean', ['spectrum'], 'level', { axes: [2] }),
    node('Sub', ['spectrum', 'level'], 'shape'),
    node('Squeeze', ['shape'], 'y', { axes: [1] }),
  ],
  { framework: 'wespeaker', output_dim: 80, sample_rate: 16_000, normalize_samples: 0, language: 'none' },
)

/** One speaker wherever it is loud. */
const segmentation = model(
  [
    node('Abs', ['x'], 'size'),
    node('AveragePool', ['size'], 'level', { kernel_shape: [991], strides: [270] }),
    node('Transpose', ['level'], 'frames', { perm: [0, 2, 1] }),
    node('Mul', ['frames', 'weights'], 'weighted'),
    node('Add', ['weighted', 'bias'], 'y'),
    constant('weights', [0, 1, 0, 0, 0, 0, 0]),
    constant('bias', [0.01, 0, -1, -1, -1, -1, -1]),
  ],
  {
    sample_rate: 16_000,
    window_size: 32_000,
    receptive_field_size: 991,
    receptive_field_shift: 270,
    num_speakers: 3,
    powerset_max_classes: 2,
    num_classes: 7,
  },
)

export function writeTinyModels(folder: string): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'embedding.onnx'), embedding)
  writeFileSync(join(folder, 'segmentation.onnx'), segmentation)
  return folder
}

export const TURN_SEC = 6
export const SPOKEN_SEC = 4
const PITCHES = [250, 1500, 5000]

/** A turn for each of these voices (0 to 2): a tone over faint noise, then silence. */
export function conversation(voices: number[]): Float32Array {
  return new Float32Array(voices.length * TURN_SEC * 16_000).map((_, i) => {
    const sec = i / 16_000
    const hz = PITCHES[voices[Math.floor(sec / TURN_SEC)]!]!
    const noise = ((Math.sin(i * 12.9898) * 43_758.5453) % 1) * 1e-4
    return sec % TURN_SEC < SPOKEN_SEC ? 0.3 * Math.sin(2 * Math.PI * hz * sec) + noise : 0
  })
}
