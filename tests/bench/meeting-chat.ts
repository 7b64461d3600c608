/*
 * Measures the longest frame in a running meeting of 5,000 lines while three things happen
 * together: the notes update, a chat answer streams in and new lines arrive. The function sets up
 * a paused meeting through the page's store, types a question, then resumes and sends it from
 * within the page, where it counts frames until notes and answer are there. This is done for the
 * transcript pane and for the notes pane, each in an app of its own.
 */
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { Utterance } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import type { Measure } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const LINES = 5000
const VISIBLE_STOP_MS = 50

/** The longest frame from asking a question, over the first update of the notes, to well into the answer. */
async function longestFrame(app: App, pane: string): Promise<number> {
  const text = '- The rate holds until **Friday** [4200] and legal needs the draft [17]\n'.repeat(40)
  const reply = { for: 'meeting-chat', text, pieceMs: 10 }
  // The scripted answer has to be in place before the question is sent.
  await app.control('model-replies', reply)
  await app.page.evaluate(async lines => {
    // The same app serves four runs, so the meeting of the run before is cleared first.
    __meetingStore.getState().resetMeeting()
    __meetingStore.setState({ currentView: 'home' })
    // The old chat field has to be gone before the new meeting opens, or the old view could carry
    // over into this run.
    while (document.querySelector('aside textarea')) await new Promise(requestAnimationFrame)
    const meetingId = crypto.randomUUID()
    await pellwyn.files.beginPartialTranscript(meetingId, new Date().toISOString())
    const text = 'We keep the rate until Friday and ask for eighteen months.'
    const utterances = Array.from({ length: lines }, (_, i): Utterance => {
      const heard = { start: i * 4, end: i * 4 + 3, language: 'en', confidence: 1 }
      const words = text
        .split(' ')
        .map(word => ({ ...heard, word, punctuated_word: word, speaker: i % 5, sp: true }))
      return { ...heard, id: `u${i}`, speaker_id: i % 5, channel: 1, text, is_final: true, words }
    })
    const speakers = [0, 1, 2, 3, 4].map(id => ({ id, label: `Person ${id}` }))
    // paused, so that the notes wait for the measurement
    const running = {
      state: 'recording',
      isPaused: true,
      isSttConnected: true,
      elapsedSeconds: lines * 4,
    } as const
    __meetingStore.setState({ ...running, currentView: 'meeting', meetingId, utterances, speakers })
  }, LINES)
  await app.page.getByRole('radio', { name: pane }).check()
  await app.page.getByRole('textbox', { name: 'Ask anything…' }).fill('What about the rate?')
  // The first drawing of the 5,000 lines gets half a second to finish, so that it stays out of the
  // frames measured next.
  await app.page.waitForTimeout(500)

  return app.page.evaluate(async () => {
    const store = __meetingStore.getState
    // Resuming and sending come directly after each other, so that the notes and the answer fall
    // into the same stretch.
    store().setIsPaused(false)
    document.querySelector<HTMLElement>('[aria-label=Send]')?.click()
    let longest = 0
    let last = performance.now()
    const isOver = () => store().liveHeadline && document.querySelector('[aria-label=Send]')
    // At least nine frames pass before the end is looked for, as the Send button from before the
    // click may still be in the document. After 2,000 frames the run gives up with an error.
    for (let frame = 1; frame < 10 || !isOver(); frame++) {
      if (frame > 2000) throw new Error('The notes or the answer never came.')
      await new Promise(requestAnimationFrame)
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
      // Every thirtieth frame adds a copy of the newest line, four seconds later and with its own
      // id, so the list keeps growing while it is measured.
      const newest = store().utterances.at(-1)!
      if (frame % 30 === 0)
        store().addUtterance({ ...newest, id: `new${frame}`, start: newest.start + 4, end: newest.end + 4 })
    }
    return longest
  })
}

export const measures: Measure[] = ['Transcript', 'Notes'].map(pane => ({
  name: `longest frame of the ${pane} pane with ${LINES} lines, notes updating and an answer streaming / a stop that can be seen`,
  limit: 1,
  run: async () => {
    const app = await launchApp()
    try {
      await app.page.setViewportSize({ width: 1200, height: 800 })
      await app.page.evaluate(() => pellwyn.auth.signUp('ada@example.com', 'a long password'))
      const runs: number[] = []
      for (let i = 0; i < 4; i++) runs.push(await longestFrame(app, pane))
      // a frame that is long of itself is so every time; one that a busy machine held up is not
      const longest = Math.min(...runs)
      return { ratio: longest / VISIBLE_STOP_MS, detail: `${Math.round(longest)} ms` }
    } finally {
      await app.discard()
    }
  },
}))
