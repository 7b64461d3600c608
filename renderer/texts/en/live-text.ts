/**
 * Reports interruptions of live text and tells the user that the recording goes on. {problem} in
 * refused takes a complete sentence with its full stop, since the next sentence starts right after
 * it: “The key was refused. Your recording continues without live text.” {time} takes a duration
 * with its unit, such as “2 min”. The quoted “Re-process” has to match the button label in the
 * review texts.
 */
export const liveText = {
  paused:
    'Live text paused: the transcription service is busy right now. Your recording continues, and live text comes back on its own. To fill the gap, open the meeting afterwards and click “Re-process”.',
  /** A whole sentence fills {problem}. */
  refused:
    '{problem} Your recording continues without live text. Once this is put right, “Re-process” in the saved meeting writes its transcript.',
  resumed: 'Live text is back.',
  gap: 'The connection dropped for a while, so the live text may have a gap. Your recording continues. To fill the gap, open the meeting afterwards and click “Re-process”.',
  /** Stands in the transcript itself. */
  endMissing:
    'Live text was interrupted, so the last {time} of this meeting has no text. The recording has everything. To fill the gap, click “Re-process”.',
  gapHere: '{time} without text: live text was interrupted',
}
