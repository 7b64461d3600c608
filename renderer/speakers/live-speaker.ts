import { useSyncExternalStore } from 'react'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { speakerColor } from './speaker-color.ts'

/**
 * What a speaker of the running meeting is called. A long transcript has thousands of names, and the store changes with
 * every frame: each name listens to the speakers alone, and only one that is different is drawn again.
 */
export function useLiveSpeaker(speakerId: number): { label: string; color: string } {
  const label = useSyncExternalStore(onSpeakersChanged, () => {
    const speaker = useMeetingStore.getState().speakers.find(({ id }) => id === speakerId)
    return speaker?.label ?? defaultSpeakerLabel(speakerId)
  })
  const color = useSyncExternalStore(onSpeakersChanged, () =>
    speakerColor(speakerId, useMeetingStore.getState().speakers),
  )
  return { label, color }
}

function onSpeakersChanged(listener: () => void): () => void {
  return useMeetingStore.subscribe((now, before) => {
    if (now.speakers !== before.speakers) listener()
  })
}
