/*
 * Runs the file transcriber along both of its real routes: the local recogniser, and the relay
 * against a router in this process that plays the provider. The first test has flite speak and
 * passes the tokens on to `linesOf`. The next two check that unusable input or a dying recogniser
 * ends in a rejection, not in too few words.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { wavHeader } from '../../../common/sound/wav.ts'
import { SpeechRelay } from '../../relay/speech-relay.ts'
import { Router } from '../../router.ts'
import { fileApiRoutes } from './file-api-routes.ts'
import { linesOf } from './lines.ts'
import { fileTranscriber } from './transcribe-file.ts'

const locally = fileTranscriber({ speech: null }, () => undefined)

test('two voices that take turns are written down and told apart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-speech-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const said = [
    'We should move the meeting to next week because the report is not ready.',
    'I agree with you and I will call the customer in the morning to explain it.',
    'Please send me the numbers for the last quarter before you leave the office.',
    'That is no problem and you will have them on your desk this afternoon.',
    'The new office in the city will open in the spring and we need ten more people there.',
    'Our budget for this year is almost gone so we have to ask the board for more money.',
    'Then let us write a short letter today and show them how much we have already sold.',
    'Good idea and after that we can talk about the prices for the coming summer.',
  ]
  const sound = Buffer.concat(
    said.flatMap((text, i) => {
      execFileSync('flite', ['-voice', i % 2 ? 'slt' : 'rms', '-t', text, '-o', join(folder, 'a.wav')])
      // Without their 44 bytes of WAV header the pieces can be joined. The 16,000 zero bytes are
      // half a second of silence, far below the 2 s at which `linesOf` would split, so the lines
      // come from the change of voice.
      return [readFileSync(join(folder, 'a.wav')).subarray(44), Buffer.alloc(16_000)]
    }),
  )
  const lines = linesOf(await locally(Buffer.concat([wavHeader(sound.length, 16_000), sound])))
  expect(lines.map(({ speaker }) => speaker)).toEqual([0, 1, 0, 1, 0, 1, 0, 1])
  expect(lines[1]?.transcript).toContain('customer')
})

test('what it cannot transcribe is refused, not passed off as silence', async () => {
  await expect(locally(Buffer.from('ID3 and no sound'))).rejects.toThrow('no readable audio')
  // At one sample of 2 bytes a second, 96,000 bytes last 48,000 s, more than 13 hours.
  const hoursLong = Buffer.concat([wavHeader(96_000, 1), Buffer.alloc(96_000)])
  // by the converter for other forms of WAV, which few test machines have
  await expect(locally(hoursLong)).rejects.toThrow(/no readable audio|Install ffmpeg/)
  // Decoding comes before the check of the language, so this has to be a readable WAV, if an empty
  // one, to get as far as that refusal.
  await expect(locally(wavHeader(0, 16_000), ['ja'])).rejects.toThrow('only knows English')
})

test('half a transcript does not pass for a whole one', async () => {
  // ten minutes: even a busy machine is still reading when the program is killed
  const sound = Buffer.concat([wavHeader(19_200_000, 16_000), Buffer.alloc(19_200_000)])
  // Throws while no child process matches, which makes `vi.waitFor` try again until the recogniser
  // has started.
  const kill = () =>
    execFileSync('pkill', ['-KILL', '-P', String(process.pid), '-f', 'recogniser/program.ts'])
  await Promise.all([expect(locally(sound)).rejects.toThrow('stopped early'), vi.waitFor(kill)])
})

test("with a relay the file goes to the provider's file API, which keeps nothing", async () => {
  const heard = fileTranscriber({ speech: null }, () => [{ text: 'Hello' }])
  const provider = new Router(
    fileApiRoutes(heard, key => key === 'right'),
    [],
    true,
  )
  const api = `http://127.0.0.1:${await provider.listen()}/speech`
  onTestFinished(() => provider.close())
  // Bytes are passed on undecoded and a scripted transcriber never looks at them, so any text will
  // do as audio.
  const relayed = (key: string) =>
    fileTranscriber({ speech: new SpeechRelay({ api, key }) }, () => undefined)(Buffer.from('audio'))
  expect(await relayed('right')).toMatchObject([{ text: ' Hello', speaker: '1' }])
  // One for the transcription, one for the uploaded file.
  expect(provider.requests.filter(({ method }) => method === 'DELETE')).toHaveLength(2)
  await expect(relayed('wrong')).rejects.toMatchObject({ status: 401 })
})
