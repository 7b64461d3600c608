import { useSyncExternalStore } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { speakerColor } from './speaker-color.ts'

interface LiveSpeaker {
  label: string
  color: string
  /** The second for which the user gave the name, while it waits for the line that tells who speaks. */
  givenAt?: number
}

/**
 * What a speaker of the running meeting is called. A long transcript has thousands of names, and the store changes with
 * every frame: each name listens to the speakers alone, and only one that is different is drawn again. A line that is only
 * `assumed` to be theirs shows the name that the user gave to whoever says it.
 */
export function useLiveSpeaker(speakerId: number, assumed?: Utterance): LiveSpeaker {
  const given = useSyncExternalStore(onSpeakersChanged, () => {
    const { givenNames } = useMeetingStore.getState()
    return assumed && givenNames.findLast(({ at }) => at >= assumed.start)
  })
  const label = useSyncExternalStore(onSpeakersChanged, () => {
    const speaker = useMeetingStore.getState().speakers.find(({ id }) => id === speakerId)
    return (given ?? speaker)?.label ?? defaultSpeakerLabel(speakerId)
  })
  const color = useSyncExternalStore(onSpeakersChanged, () =>
    speakerColor(speakerId, useMeetingStore.getState().speakers),
  )
  return { label, color, givenAt: given?.at }
}

function onSpeakersChanged(listener: () => void): () => void {
  return useMeetingStore.subscribe((now, before) => {
    if (now.speakers !== before.speakers || now.givenNames !== before.givenNames) listener()
  })
}
