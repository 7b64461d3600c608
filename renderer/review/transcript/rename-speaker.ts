import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { SpeakerResolution } from '../../../common/memory/live.ts'
import type { PersonCandidate } from '../../../common/memory/search.ts'
import {
  hasUnnamedSpeakers,
  isGenericSpeakerLabel,
  isOwnLabel,
  isUserSpeaker,
  type SoundSource,
} from '../../../common/speakers/speaker-labels.ts'
import { accountGuard, onAccountChange } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOrNull } from '../../bridge/result.ts'
import { reloadMeetings } from '../../store/meeting-list.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { isShown, useReview } from '../reviewed-meeting.ts'
import { refreshSummaryAfterChange } from '../summary-writing.ts'
import { saveSpeakerLabel } from './corrections.ts'
import { rememberVoice } from './remember-voice.ts'

/** Whoever names one speaker soon names the next; the summary is written once for all of them. */
const SUMMARY_REFRESH_DELAY_MS = 20_000
let summaryRefresh: { timer: ReturnType<typeof setTimeout>; meetingId: string } | null = null

/** Writes the summary that waits for more names. Whoever leaves the page gives none. */
export function endSummaryDelay(): void {
  if (!summaryRefresh) return
  const { timer, meetingId } = summaryRefresh
  clearTimeout(timer)
  summaryRefresh = null
  void refreshSummaryAfterChange(meetingId)
}
onAccountChange(() => {
  clearTimeout(summaryRefresh?.timer)
  summaryRefresh = null
})

/** Asks which of several people is meant. Null: the user didn't say. */
export type AskWho = (resolution: SpeakerResolution) => Promise<PersonCandidate | 'new' | null>

/** Gives a speaker a name, in the meeting and wherever people are remembered. */
export async function renameSpeaker(
  speakerId: number,
  name: string,
  askWho: AskWho,
  ownName = '',
): Promise<void> {
  const { meetingId, meeting } = useReview.getState()
  const label = name.trim()
  const speaker = meeting?.metadata.speakers.find(({ id }) => id === speakerId)
  if (!meetingId || !meeting || !label || !speaker || speaker.label === label) return
  if (!(await saveSpeakerLabel(speakerId, label))) return

  void useMeetingStore.getState().refreshNeedsSpeakers()
  const isSameAccount = accountGuard()
  // what reads the meeting before knows only what was typed, which may be a first name
  const entityId = await linkPerson(meeting.metadata, speakerId, label, askWho, ownName)
  if (!isSameAccount()) return
  void reloadMeetings()
  void resultOrNull(bridge()?.vault.extractMeeting(meetingId))
  void rememberVoice(meetingId, meeting, { speakerId, label, entityId })

  if (!isShown(meetingId)) return void refreshSummaryAfterChange(meetingId)
  clearTimeout(summaryRefresh?.timer)
  const speakers = useReview.getState().meeting?.metadata.speakers ?? []
  const delay = hasUnnamedSpeakers(speakers, meeting.metadata) ? SUMMARY_REFRESH_DELAY_MS : 0
  summaryRefresh = { timer: setTimeout(endSummaryDelay, delay), meetingId }
}

/** Notifies the memory who the speaker is: the user, somebody known, somebody new, or nobody. */
async function linkPerson(
  meeting: SoundSource & { meeting_id: string },
  speakerId: number,
  label: string,
  askWho: AskWho,
  ownName: string,
): Promise<string | null> {
  const isUser = isUserSpeaker({ id: speakerId, label }, meeting, { name: ownName })
  const meetingId = meeting.meeting_id
  // without an own name to compare, speaker 0 of a call is only probably the user
  let entityId = isUser && (ownName.trim() || isOwnLabel(label)) ? SELF_ID : null
  if (!isUser && !isGenericSpeakerLabel(label)) {
    const asked = await resultOrNull(bridge()?.memory.resolveSpeaker({ name: label, meetingId, speakerId }))
    const resolution = asked?.success ? asked.data : null
    const [known, another] = resolution?.candidates ?? []
    if (resolution?.status === 'ambiguous' && another)
      return linkChosen(meetingId, speakerId, label, await askWho(resolution))
    if (resolution?.status === 'unique' && known && !another)
      return linkChosen(meetingId, speakerId, label, known)
    const person = { op: 'upsertEntity' as const, kind: 'person' as const, name: label, meetingId }
    const result = await resultOrNull(bridge()?.vault.applyEdit([person]))
    if (result?.success && result.data) entityId = resolveEntityId(result.data, label, 'person') ?? entityId
  }
  await resultOrNull(bridge()?.memory.linkSpeaker({ meetingId, speakerId, entityId, label, live: false }))
  return entityId
}

async function linkChosen(
  meetingId: string,
  speakerId: number,
  typed: string,
  who: PersonCandidate | 'new' | null,
): Promise<string | null> {
  const somebodyNew = who === 'new'
  const { entityId = null, name: label = typed } = somebodyNew ? {} : (who ?? {})
  if (label !== typed && isShown(meetingId)) await saveSpeakerLabel(speakerId, label)
  const link = { meetingId, speakerId, entityId, label, somebodyNew, live: false }
  const result = await resultOrNull(bridge()?.memory.linkSpeaker(link))
  return result?.success ? result.data.entityId : entityId
}
