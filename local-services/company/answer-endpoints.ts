/*
 * Answers questions about meetings by matching words and sends the answer as server-sent events.
 * Both POST routes call `search`, which checks the question, records the request, scores passages
 * and builds the events; `/agentic` puts a few progress events in front of them.
 */
import { recentMessages } from '../../common/company/chat-events.ts'
import { tokenize } from '../../common/search/tokenize.ts'
import { audit } from './company.ts'
import { meetingsWith } from './directory.ts'
import { type Call, type Endpoints, refuse } from './endpoint.ts'
import { readable } from './meetings.ts'

const MAX_PASSAGES = 3

/** No model answers: the passages that share most words with the question are quoted, else the latest summaries. */
function search(call: Call, action: string) {
  // Only the latest message is searched for, and it must be a non-blank one from the user. The
  // code below relies on `refuse` not returning.
  const [last] = recentMessages(call.body.messages, 1)
  if (last?.role !== 'user' || !last.content.trim()) refuse(400, 'invalid_question')
  // Recorded before the search, so a question that finds nothing is logged too, while an invalid
  // one is not.
  audit(call.company, call.me, action)

  // The first id present narrows the search to that subject's meetings. Either way the list passes
  // through `readable`, and sealed meetings are left out.
  const subjectId = call.body.person_id ?? call.body.contact_id ?? call.body.account_id
  const meetings = readable(call, subjectId ? meetingsWith(call, String(subjectId)) : call.meetings).filter(
    ({ sealed }) => !sealed,
  )
  // As a set, a word repeated in the question counts once, but each occurrence in a passage
  // counts.
  const words = new Set(tokenize(last.content))
  // A line with two matching words scores 2, a summary with none 0.5 and a line with none 0, which
  // is dropped. Unmatched summaries thus fill only the places that matches leave. Equal scores
  // keep the order of the meetings, as the sort is stable.
  const citations = meetings
    .flatMap(({ id, title, date, owner, summary, lines }) =>
      [{ line: null, start: 0, speaker: '', text: summary }, ...lines].map(passage => ({
        ...passage,
        meetingId: id,
        title,
        date,
        ownerName: owner.name,
        score:
          tokenize(passage.text).filter(word => words.has(word)).length || (passage.line === null ? 0.5 : 0),
      })),
    )
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_PASSAGES)
    .map((citation, i) => ({ ...citation, n: i + 1 }))

  // The number in brackets is the citation's `n`, by which the "sources" event lists the same
  // passage.
  const pieces = citations.map(({ text, n }) => `- ${text} [${n}]\n`)
  if (pieces.length > 0)
    pieces.push('\n_The sample company quotes passages by keywords: no language model wrote this._')
  // The sources go first, so the numbers in the text that follows can already be resolved; "done"
  // closes the answer.
  const events = [
    { tavrine: { type: 'sources', method: 'keywords', meetingsSearched: meetings.length, citations } },
    ...(pieces.length > 0 ? pieces : ['No meeting that you can open says anything about this.']).map(
      content => ({ choices: [{ delta: { content } }] }),
    ),
    {
      tavrine: {
        type: 'done',
        used: citations.map(({ n }) => n),
        meetingsCited: [...new Set(citations.map(({ meetingId }) => meetingId))],
      },
    },
  ]
  return { question: last.content, found: citations.length, events }
}

function eventStream(events: object[]): Response {
  // The end mark is plain text, not JSON. All events leave in one body, each ended by a blank
  // line.
  const payloads = [...events.map(event => JSON.stringify(event)), '[DONE]']
  return new Response(payloads.map(payload => `data: ${payload}\n\n`).join(''), {
    headers: { 'Content-Type': 'text/event-stream' },
  })
}

export const answerEndpoints: Endpoints = {
  'POST /chat': call => eventStream(search(call, 'company.chat').events),
  'GET /agentic': () => ({}),
  'POST /agentic': call => {
    // The search runs before the progress events are built, since the tool result reports its
    // count.
    const { question, found, events } = search(call, 'agentic.search')
    const toolUse = { step: 1, tool: 'search_meetings' }
    const progress = [
      { type: 'start', maxSteps: 1 },
      { type: 'step', step: 1, thinking: 'The sample company searches by keywords, in one step.' },
      { type: 'tool_call', ...toolUse, args: { query: question } },
      { type: 'tool_result', ...toolUse, count: found },
    ]
    return eventStream([...progress.map(tavrine => ({ tavrine })), ...events])
  },
}
