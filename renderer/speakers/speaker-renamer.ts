/*
 * Carries a name that the user chose for a speaker into the meeting store and to the memory. There
 * are three ways in: a plain name that is looked up in the vault, a person already picked, and
 * somebody new whose entity the memory must create first. The store is read at the time of the
 * call and not at render, so that the newest speakers are the ones changed.
 */
import { emptyVaultStore } from '../../common/identity/vault-store.ts'
import type { SpeakerLink } from '../../common/memory/live.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { linkSpeaker, type NamedSpeakers, renameSpeaker } from './rename-speaker.ts'
import { type PersonSuggestion, useSpeakerDirectory } from './speaker-directory.ts'

interface SpeakerRenamer {
  people: PersonSuggestion[]
  commit: (speakerId: number, name: string) => void
  /** For a speaker who certainly is this person. */
  commitLinked: (speakerId: number, entityId: string, name: string) => void
  /** For a speaker who is none of those who have the name. */
  commitNew: (speakerId: number, name: string) => void
}

/** Names the speakers of the running meeting. */
export function useSpeakerRenamer(): SpeakerRenamer {
  const { people, store } = useSpeakerDirectory()
  const commit = (speakerId: number, name: string) => {
    const { speakers, meetingId } = useMeetingStore.getState()
    // Without a vault the name is still given; there is just nobody to match it with.
    const named = renameSpeaker(speakers, speakerId, name, store ?? emptyVaultStore())
    keep(named)
    // A null result means that nothing changed, so the memory hears nothing either.
    if (named && meetingId) tellMemory({ meetingId, speakerId, entityId: null, label: name })
  }
  return {
    people,
    commit,
    commitNew: async (speakerId, name) => {
      const { meetingId } = useMeetingStore.getState()
      // Without a meeting id there is nothing to link the new person to, so the name is handled
      // like a plain one.
      if (!meetingId) return commit(speakerId, name)
      const link = { meetingId, speakerId, label: name, somebodyNew: true, live: true }
      const created = await resultOrNull(bridge()?.memory.linkSpeaker(link))
      // The speakers may have changed during the wait, so the state is read again. If another
      // meeting is open by now, the same speaker id would mean somebody else there, and the answer
      // is dropped.
      const meeting = useMeetingStore.getState()
      if (meeting.meetingId !== meetingId) return
      const entityId = created?.success && created.data.entityId
      // When no entity came back, the typed name is still kept as a plain one.
      if (entityId) keep(linkSpeaker(meeting, speakerId, entityId, name))
      else commit(speakerId, name)
    },
    commitLinked: (speakerId, entityId, name) => {
      const meeting = useMeetingStore.getState()
      const linked = linkSpeaker(meeting, speakerId, entityId, name)
      keep(linked)
      const { meetingId } = meeting
      // Taken from the result, because a blank name was replaced by the default label there.
      const label = linked.resolvedParticipants.get(speakerId)?.label ?? name
      if (meetingId) tellMemory({ meetingId, speakerId, entityId, label })
    },
  }
}

/** What it prepared about those present is out of date. */
function tellMemory(link: SpeakerLink): void {
  void resultOrNull(bridge()?.memory.linkSpeaker({ ...link, live: true }))
}

function keep(named: NamedSpeakers | null): void {
  if (named) useMeetingStore.setState(named)
}
