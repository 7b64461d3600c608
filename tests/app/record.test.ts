/*
 * Holds whole meetings with synthetic voices and checks who gets which words, what is saved, and
 * what survives a break. Sentences are played as microphone or speaker sound, the page shows them
 * as they are recognised, and the helpers read the name at a line, the saved folder and the loud
 * stretches of the recording. A restart puts a new application into the shared variable, so
 * helpers must read that variable at the time of use.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { TranscriptFile } from '../../common/meeting.ts'
import { type App, launchApp } from '../support/launch.ts'
import { signUp } from '../support/seed.ts'
import { type Sentence, VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn

// a computer hears these voices well, though a busy one may get a word wrong
const user: Sentence = { from: 'microphone', voice: 'rms', text: 'We need more money for the new project.' }
/**
 * One of these words is enough, so a misheard one does no harm. None of them occurs in the
 * caller's sentence, so a match also tells who spoke.
 */
const userWords = /\b(need|money|project)\b/i
const caller: Sentence = {
  from: 'speaker',
  voice: 'slt',
  text: 'The meeting will start at ten in the morning.',
}
const callerWords = /\b(start|ten|morning)\b/i

/** People don't wait for a machine that is too busy to listen: then they say it again. */
const inRealTime = { timeout: 90_000, retry: 2 }

let sound: VirtualSound
let app: App
beforeEach(async () => {
  sound = await VirtualSound.start()
  app = await launchApp({ env: sound.env })
  await signUp(app.page, 'ada@example.com')
})
afterEach(async () => {
  await app.discard()
  await sound.close()
})

async function startMeeting(): Promise<void> {
  await app.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await app.page.getByRole('button', { name: 'Pause' }).waitFor()
}

/** Whose name stands at the words, which appear while the meeting runs. */
async function speakerOf(words: RegExp): Promise<string> {
  const line = app.page.getByText(words).last()
  await line.waitFor({ timeout: 20_000 })
  // The preceding axis counts backwards from the line, so [1] is the nearest dialog button above
  // it. A line without a name of its own thus gets the one that stands before it.
  return line.locator('xpath=preceding::button[@aria-haspopup="dialog"][1]').innerText()
}

function savedMeeting(): { folder: string; files: string[] } {
  const library = join(app.profile, 'Documents', 'Tavrine')
  // Takes the first entry, which is enough while a test saves a single meeting. With an empty
  // library the folder would be the library itself.
  const folder = join(library, readdirSync(library)[0] ?? '')
  return { folder, files: readdirSync(folder) }
}

/** When there is sound in the meeting's recording, in seconds; short pauses of a speaker don't count. */
async function loudParts(): Promise<Array<[start: number, end: number]>> {
  return app.page.evaluate(async () => {
    const list = await pellwyn.files.getMeetingsList()
    const id = (list.success && list.data?.[0]?.id) || ''
    const opened = await pellwyn.files.getMeetingData(id)
    const path = (opened.success && opened.data?.audio_path) || ''
    const bytes = await (await fetch(`/local-file${encodeURI(path)}`)).arrayBuffer()
    // The context's length of one sample doesn't limit the result: decoding returns the whole
    // file, resampled to the context's 16,000 per second. That rate is what makes the divisions
    // below give seconds.
    const decoded = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes)
    const samples = decoded.getChannelData(0)
    const parts: Array<[number, number]> = []
    // Steps of 1600 samples are a tenth of a second; the last one may be shorter, as subarray
    // stops at the end.
    for (let at = 0; at < samples.length; at += 1600) {
      const loudest = Math.max(...samples.subarray(at, at + 1600).map(Math.abs))
      if (loudest < 0.03) continue
      const [start, end] = [at / 16_000, (at + 1600) / 16_000]
      const last = parts.at(-1)
      // After a part that ended at 2.0, sound at 2.7 lies within 0.8 seconds and extends it to
      // 2.8. Sound at 2.9 would have begun a new part.
      if (last && start - last[1] < 0.8) last[1] = end
      else parts.push([start, end])
    }
    return parts
  })
}

test(
  'two people talk: their words appear at their names, and the meeting can be read and heard afterwards',
  inRealTime,
  async () => {
    await startMeeting()
    await sound.say(user)
    expect(await speakerOf(userWords)).toBe('Speaker 1')
    // Longer than the 0.8 seconds that loudParts bridges, so the two sentences count as two parts.
    await sleep(2000)
    await sound.say(caller)
    // until the sentence has ended, it may stand at the last speaker's name
    await expect.poll(() => speakerOf(callerWords), { timeout: 10_000 }).toBe('Speaker 2')

    await app.page.getByRole('button', { name: 'Stop' }).click()
    // The summary has to be there before the folder is read, because summary.md is checked below.
    await app.page.getByText('TL;DR').waitFor({ timeout: 30_000 })
    const { folder, files } = savedMeeting()
    expect(files).toContain('audio.mp3')
    const { utterances: lines }: TranscriptFile = JSON.parse(
      readFileSync(join(folder, 'transcript.json'), 'utf8'),
    )
    // The microphone is channel 0 and the computer's own sound channel 1, each with its own
    // speaker.
    expect(lines.map(({ channel, speaker_id }) => [channel, speaker_id])).toEqual([
      [0, 0],
      [1, 1],
    ])
    const [said, answered] = readFileSync(join(folder, 'transcript.txt'), 'utf8').split('\n')
    expect(said).toMatch(userWords)
    expect(answered).toMatch(callerWords)
    expect(readFileSync(join(folder, 'summary.md'), 'utf8')).toMatch(userWords)

    const parts = await loudParts()
    expect(parts).toHaveLength(2)
    // A line may start at most a second away from its sound. This ties the times in the transcript
    // to the positions in the audio file.
    for (const [i, { start }] of lines.entries())
      expect(Math.abs(start - (parts[i]?.[0] ?? 0))).toBeLessThan(1)

    await app.page.getByRole('button', { name: 'Recordings' }).click()
    const player = app.page.locator('audio')
    await player.evaluate((audio: HTMLAudioElement) => audio.play())
    await expect
      .poll(() => player.evaluate((audio: HTMLAudioElement) => audio.currentTime))
      .toBeGreaterThan(0)
    await app.page.getByRole('button', { name: 'Meetings' }).click()
    await app.page.getByRole('main').getByRole('button', { name: userWords }).waitFor()
  },
)

test(
  'words that fall into a lost connection to the speech service appear when it is back',
  inRealTime,
  async () => {
    await startMeeting()
    await sound.say(user)
    await speakerOf(userWords)
    await app.control('speech-faults', { now: true, close: { code: 1012 } })
    // the next connection comes after one to five seconds, and hears the last three of them
    await sound.say({ ...caller, afterMs: 1500 })
    // Looks for "start" alone, the fourth word, and not for callerWords: "morning" at the end
    // could be heard even if the beginning had been lost.
    await expect.poll(() => speakerOf(/\bstart\b/i), { timeout: 20_000 }).toBe('Speaker 2')
  },
)

test.each<[string, () => Promise<void>]>([
  [
    'the page crashes',
    async () => {
      const devtools = await app.page.context().newCDPSession(app.page)
      // Not awaited, since a crashed page may never answer, and the rejection is swallowed so that
      // it doesn't fail the run.
      devtools.send('Page.crash').catch(() => {})
      // Reconnecting waits until the application itself has noticed the crash and stopped its
      // recording.
      await expect.poll(() => app.output).toContain('[SystemAudio] stopped')
      await app.reconnect()
    },
  ],
  [
    'the application is ended and started again',
    async () => {
      await app.quit()
      // The same profile lets the new process find the interrupted meeting, and the assignment
      // makes afterEach discard this process.
      app = await launchApp({ profile: app.profile, env: sound.env })
    },
  ],
])('when %s during a meeting, its words and its sound are kept', inRealTime, async (_, breakOff) => {
  await startMeeting()
  await sound.say(user)
  await speakerOf(userWords)
  await sleep(1000)
  await breakOff()
  const recovered = app.page.getByRole('button', { name: '[Recovered]' })
  expect(await recovered.innerText()).toMatch(userWords)
  // One part means that the sentence is in the recording, and neither torn apart nor there twice
  // at a distance.
  expect(await loudParts()).toHaveLength(1)
})
