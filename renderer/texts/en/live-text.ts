export const liveText = {
  paused:
    'Live text paused: the transcription service is busy right now. Your recording continues, and the full transcript is made when you stop. Live text comes back on its own.',
  resumed: 'Live text is back.',
  gap: 'The connection dropped for a while, so the live text may have a gap. Your recording continues, and the full transcript covers it.',
  /** Stands in the transcript itself. */
  endMissing:
    'The connection was lost, so the last {time} of this meeting has no text. The recording has everything.',
  gapHere: '{time} without text: the connection was lost',
}
