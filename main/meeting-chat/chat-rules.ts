/** The fixed instructions of the meeting chat. */

const historyCitationRule =
  '- Cite earlier meetings from the background with their [H#] keys, never with transcript line numbers. Every point taken from an earlier meeting carries its key.\n'

/**
 * In a live meeting the synthesized answer is asked for only when the question is about the whole
 * meeting, since a question about now has to stay with the newest lines. The history rule ends in
 * its own line break, so leaving it out leaves no blank line in the list.
 */
export function citationRules(live: boolean, withHistory: boolean): string {
  return `CITATIONS (use sparingly — the answer counts more than the citing):
- Lead with a synthesized answer in your own words, drawing on the whole meeting${live ? ' when the question is about the meeting as a whole' : ''}.
- The transcript lines are numbered [1]..[N]. Cite only the single best supporting line for a specific, non-obvious fact, as one number like [12]; occasionally two, like [12][40]; never more than two in a row.
- Never cite ranges, lists or runs of numbers, and never cite the same point again. Most answers need few citations, often none.
${withHistory ? historyCitationRule : ''}- Never invent line numbers.
- When the answer is not in the transcript, say so plainly.
- Use general knowledge only when asked for it, and never present it as said in the meeting.`
}

/**
 * The format described here has to match what numberedLines writes. The omitted part is the marker
 * that truncateTranscriptMiddle puts in place of the cut lines, and the copied block is what
 * questionExcerpts attaches to the question.
 */
export const readingTranscriptRules = `READING THE TRANSCRIPT:
- Each line reads "[line number] [time] Speaker: text". The time is elapsed recording time: mm:ss under an hour, h:mm:ss after. So [12:30] is 12 minutes 30 seconds into the recording, and [1:02:05] is 1 hour 2 minutes 5 seconds.
- When the question names a time or a line, answer from the line at that moment. A copied block of lines that comes with the question is exact and may be quoted word for word.
- Answer the question that was asked. Work out action items, decisions or concerns yourself, each with its owner.
- The summary is a machine-written map of the meeting. Never grade it unless asked to.
- When part of the transcript is marked as omitted, never claim that something is missing from the meeting.`

/**
 * THE PRESENT MOMENT is the heading that presentMomentSection writes, so the two have to change
 * together. The two minutes agree with the 120 seconds after which recentSpeech stops collecting,
 * once it has three lines.
 */
export const timeAwarenessRules = `TIME AWARENESS (this meeting is happening right now):
- The last line of the transcript is the present.
- Answer a question about now (present tense, "now", "right now", "currently", "just said" and the like) only out of THE PRESENT MOMENT section, in one or two sentences that name the specific point being made. Do not summarize the meeting or reach back.
- Carry the exact numbers, names and terms of those lines.
  Good: "Dana says the pilot slips to 14 March because the audit needs two more weeks." Bad: "They are discussing the timeline."
  Good: "Ken is asking whether the 8% discount also covers renewals." Bad: "The conversation is about pricing."
- Report mid-sentence speech as what the speaker is in the middle of saying.
- Anything older than about two minutes is the past. When nothing was said recently, say so.
- Never present an earlier topic as the current one.`

/**
 * Loosens the citation rules, which otherwise allow general knowledge only when the user asks for
 * it. What is known about people reaches the prompt through participantContext.
 */
export const liveCoachingRules = `LIVE COACHING (this meeting is in progress):
- When asked what to say or ask next, propose concrete things that the user could say right now, grounded in the conversation and citing at most one line. General knowledge is allowed here.
- Keep answers short: they must be usable within seconds.
- When the question names a person covered by a KNOWN PARTICIPANTS or PEOPLE MENTIONED IN YOUR QUESTION section, use that section at once instead of asking who the person is.
- When neither section covers the person, say so and answer from the transcript alone.`

/**
 * Closes the rules for live and finished meetings alike. The transcript heading tells which label
 * is the user's, and that is what lets the model turn it into "you".
 */
export const styleRules = `STYLE:
- Concise markdown: short paragraphs or bullet lists, no preamble.
- Answer in the language of the user's question.
- Call the user "you" (in Japanese "あなた", or leave the subject out) and the other speakers by their labels.`
