import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { MeetingSpeaker, StoredLine, Utterance } from '../../../common/meeting.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { checkMeetingId, isValidMeetingId } from '../meeting-id.ts'
import { GrowingFile } from './growing-file.ts'

const LIVE_INTERIM_FLUSH_MS = 150

/** What a recovery needs to know besides what was said. */
export interface JournalFacts {
  startedAt: string
  ownerUserId: string | null
  inPerson: boolean
}

interface Interims {
  bySpeaker: Map<number, Utterance>
  timer: NodeJS.Timeout | null
}

/**
 * The transcript of a running meeting, kept on disk as it grows. Every final line is added to a journal, again
 * when it changes, so that the last record of a line's id counts; so are the speakers. What is still being spoken
 * stands in a small file beside it. Nothing here may ever fail a recording.
 */
export class PartialTranscripts {
  readonly partialDir: string
  readonly #journals = new Map<string, GrowingFile>()
  readonly #interims = new Map<string, Interims>()

  constructor(userData: string) {
    this.partialDir = join(userData, 'partial-meetings')
  }

  partialPath(meetingId: string): string {
    return join(this.partialDir, `${checkMeetingId(meetingId)}.jsonl`)
  }

  async beginPartialTranscript(meetingId: string, facts: JournalFacts): Promise<void> {
    await this.#journals.get(meetingId)?.close()
    const warn = (error: unknown) => console.warn('[Recovery] partial transcript write failed:', error)
    const journal = new GrowingFile(this.partialPath(meetingId), warn)
    this.#journals.set(meetingId, journal)
    const written = journal.write(record({ type: 'meta', meetingId, ...facts }))
    await journal.opened()
    await written
  }

  async appendPartialUtterance(meetingId: string, line: Utterance): Promise<void> {
    if (!isRecord(line)) return
    this.#clearLiveInterim(meetingId, line)
    await this.#journals.get(meetingId)?.write(record({ type: 'utterance', ...line }))
  }

  async keepPartialSpeakers(meetingId: string, speakers: MeetingSpeaker[]): Promise<void> {
    await this.#journals.get(meetingId)?.write(record({ type: 'speakers', speakers }))
  }

  /** The latest words of a speaker that may still change. */
  writeLiveInterim(meetingId: string, line: Utterance): void {
    if (!isValidMeetingId(meetingId) || !isRecord(line)) return
    const interims = this.#interims.get(meetingId) ?? { bySpeaker: new Map(), timer: null }
    this.#interims.set(meetingId, interims)
    interims.bySpeaker.set(line.speaker_id, line)
    this.#scheduleLiveFlush(meetingId, interims)
  }

  async discardPartialTranscript(meetingId: string): Promise<void> {
    const journal = this.#journals.get(meetingId)
    this.#journals.delete(meetingId)
    await journal?.close()
    await this.#discardLiveInterim(meetingId)
    await rm(this.partialPath(meetingId), { force: true })
  }

  /** What was still being said when the recording broke off; minutes may have passed since the last final line. */
  async unfinishedLines(meetingId: string): Promise<StoredLine[]> {
    const file = parseJson(await readFile(this.#livePath(meetingId), 'utf8').catch(() => ''))
    return isRecord(file) && Array.isArray(file.interims) ? (file.interims as StoredLine[]) : []
  }

  /** Ids of the meetings that have a journal; interims without one are deleted on the way. */
  async orphans(isUnderWay: (meetingId: string) => boolean): Promise<string[]> {
    const names = await readdir(this.partialDir).catch(() => [])
    const ids = names.filter(name => name.endsWith('.jsonl')).map(name => name.slice(0, -'.jsonl'.length))
    for (const name of names.filter(each => each.includes('.live.json'))) {
      const meetingId = name.split('.', 1)[0] ?? ''
      if (ids.includes(meetingId) || isUnderWay(meetingId) || this.#interims.has(meetingId)) continue
      await rm(join(this.partialDir, name), { force: true }).catch(() => {})
    }
    return ids.filter(isValidMeetingId)
  }

  #clearLiveInterim(meetingId: string, line: Utterance): void {
    const interims = this.#interims.get(meetingId)
    if (!interims) return
    for (const [speaker, interim] of interims.bySpeaker) {
      // an empty line takes back a guess of the same id, whoever was thought to speak
      if (interim.id !== line.id && (speaker !== line.speaker_id || interim.start >= line.end)) continue
      interims.bySpeaker.delete(speaker)
      this.#scheduleLiveFlush(meetingId, interims)
    }
  }

  #scheduleLiveFlush(meetingId: string, interims: Interims): void {
    interims.timer ??= setTimeout(() => {
      interims.timer = null
      void this.#flushLiveInterim(meetingId, interims)
    }, LIVE_INTERIM_FLUSH_MS)
  }

  async #flushLiveInterim(meetingId: string, interims: Interims): Promise<void> {
    const path = this.#livePath(meetingId)
    const lines = [...interims.bySpeaker.values()]
      .toSorted((a, b) => a.start - b.start)
      .map(({ id, speaker_id, channel, start, end, text, language }) => {
        return { id, speaker_id, channel, start, end, text, language }
      })
    const file = { type: 'live', meetingId, updatedAt: new Date().toISOString(), interims: lines }
    await replaceFile(path, JSON.stringify(file), { flush: false }).catch(() => {})
    // the meeting may have ended while this was written
    if (this.#interims.get(meetingId) !== interims) await rm(path, { force: true }).catch(() => {})
  }

  async #discardLiveInterim(meetingId: string): Promise<void> {
    const timer = this.#interims.get(meetingId)?.timer
    if (timer) clearTimeout(timer)
    this.#interims.delete(meetingId)
    await rm(this.#livePath(meetingId), { force: true })
  }

  #livePath(meetingId: string): string {
    return join(this.partialDir, `${checkMeetingId(meetingId)}.live.json`)
  }
}

function record(fields: object): string {
  return `${JSON.stringify(fields)}\n`
}
