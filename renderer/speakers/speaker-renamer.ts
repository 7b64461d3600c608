import { emptyVaultStore } from '../../common/identity/vault-store.ts'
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
}

/** Names the speakers of the running meeting. */
export function useSpeakerRenamer(): SpeakerRenamer {
  const { people, store } = useSpeakerDirectory()
  return {
    people,
    commit: (speakerId, name) => {
      const { speakers } = useMeetingStore.getState()
      keep(renameSpeaker(speakers, speakerId, name, store ?? emptyVaultStore()))
    },
    commitLinked: (speakerId, entityId, name) => {
      const meeting = useMeetingStore.getState()
      const linked = linkSpeaker(meeting, speakerId, entityId, name)
      keep(linked)
      const { meetingId } = meeting
      const label = linked.resolvedParticipants.get(speakerId)?.label ?? name
      if (!meetingId) return
      void resultOrNull(bridge()?.memory.linkSpeaker({ meetingId, speakerId, entityId, label, live: true }))
    },
  }
}

function keep(named: NamedSpeakers | null): void {
  if (named) useMeetingStore.setState(named)
}
