/**
 * Supplies the English wording of the chat: its prompts, empty states, errors and progress texts.
 * Slots in braces, such as {n}, {name} or {q}, are plain characters here, so whatever shows a text
 * has to fill them, and a renamed slot must change in both places. The lookup texts are built from
 * two pieces: lookupRunning opens the line and a step follows, for example “Looking through your
 * past meetings” and then “searching for “budget””. That is why the five steps start in lower case
 * and have no full stop.
 */
export const chat = {
  chat: 'Chat',
  liveBadge: 'Lines heard: {n}',
  askLive: 'Ask anything',
  askMeeting: 'Ask about this meeting',
  messages: 'Messages: {n}',
  placeholder: 'Ask anything…',

  whatYouCouldSay: 'What you could say',
  whatShouldISay: 'What should I say?',
  whatShouldISayPrompt: 'What should I say next?',
  whatDidIMiss: 'What did I miss?',
  whatDidIMissPrompt: 'What did I miss in the last few minutes? Summarize briefly.',
  refresh: 'Refresh suggestions',

  emptyLive:
    'Plan what to say while others talk, or ask anything about the conversation so far. Tap a suggestion to get started.',
  emptyMeeting: 'Ask anything about this meeting. Answers cite the exact transcript lines they come from.',
  thinking: 'Thinking…',

  /** The current step follows it: one of the five texts below. */
  lookupRunning: 'Looking through your past meetings',
  lookupStart: 'getting started',
  lookupMeetings: 'listing meetings with {name}',
  lookupMeetingsAll: 'listing your meetings',
  lookupSearch: 'searching for “{q}”',
  lookupRead: 'reading “{title}”',
  lookupCancel: 'Stop',
  lookupFailed: 'Could not finish looking through your past meetings.',
  lookupNothing: 'Nothing more about this was found there.',
  lookupLabel: 'From your past meetings',

  collapse: 'Collapse chat',
  expand: 'Expand chat',
  restoreSize: 'Restore chat size',

  busyInline: 'Too many requests right now. Wait a minute, then press Enter to send your question again.',
  somethingWrong: 'Something went wrong',
}
