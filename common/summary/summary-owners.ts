import type { MeetingSpeaker } from '../meeting.ts'
import { defaultSpeakerLabel, isGenericSpeakerLabel } from '../speakers/speaker-labels.ts'

/** Summaries name the owners of tasks as they were called then. Whoever has got a name since is shown by it. */
export function withNamedOwners<Summary extends string | null>(
  summary: Summary,
  speakers: readonly MeetingSpeaker[] | undefined,
): Summary {
  const names = new Map(
    speakers
      ?.filter(({ label }) => !isGenericSpeakerLabel(label))
      .map(({ id, label }) => [defaultSpeakerLabel(id), label]),
  )
  // a speaker who was added by hand may have any number
  for (const { label } of speakers ?? []) names.delete(label)
  if (summary === null) return summary
  return summary.replace(/\bOwner:[^—\n]*/g, owners =>
    owners.replace(/\bSpeaker \d+\b/g, label => names.get(label) ?? label),
  ) as Summary
}
