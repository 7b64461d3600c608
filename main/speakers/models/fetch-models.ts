import { existsSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../common/values.ts'
import { type Download, downloadChecked } from './download.ts'

// A program of its own, which `npm start` runs beside the application while a model is missing. It fetches them
// into the folder given, and ends early when its input closes; the next start goes on from there.

const HOST = 'https://huggingface.co/csukuangfj'
const MODELS: Download[] = [
  {
    name: 'segmentation.onnx',
    url: `${HOST}/sherpa-onnx-pyannote-segmentation-3-0/resolve/9403a6902bb58e3d5ae8c7e77c3422de279db2e0/model.int8.onnx`,
    bytes: 1_540_506,
    sha256: 'd582f4b4c6b48205de7e0643c57df0df5615a3c176189be3fc461e9d18827b5d',
  },
  {
    name: 'embedding.onnx',
    url: `${HOST}/speaker-embedding-models/resolve/0743f301363dec56491a490f6d6cbc9d67f9a3bf/3dspeaker_speech_campplus_sv_zh_en_16k-common_advanced.onnx`,
    bytes: 28_281_164,
    sha256: 'aa3cfc16963a10586a9393f5035d6d6b57e98d358b347f80c2a30bf4f00ceba2',
  },
]

process.stdin.on('close', () => process.exit()).resume()
try {
  const folder = process.argv[2]!
  await mkdir(folder, { recursive: true })
  for (const model of MODELS) {
    const file = join(folder, model.name)
    if (existsSync(file)) continue
    await downloadChecked(model, `${file}.part`)
    await rename(`${file}.part`, file)
  }
  console.log('The speaker models are installed: named voices are now remembered.')
} catch (error) {
  console.log(
    `The speaker models could not be fetched (${messageOf(error)}), so voices are not remembered yet.`,
  )
}
process.exit()
