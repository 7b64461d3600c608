/*
 * Supplies the sample JSON object that shows the model how to write its extraction reply. Kinds,
 * epistemics and relation types come from the shared lists, so a value added there is offered to
 * the model without a change here. The array's entries are consecutive lines of one object:
 * brackets and commas opened in one are closed in another, so moving a line can break the shape.
 * The field names must stay in step with the parser that reads the reply.
 */
import { EPISTEMICS, ITEM_KINDS, RELATION_TYPES } from '../../../common/memory/records.ts'

/**
 * The argument only varies the sample's line number: evidence(8) writes "u":8 with a quote from
 * that line. The entry's own closing brace is left to the caller.
 */
const evidence = (line: number) => `"evidence":[{"u":${line},"quote":"verbatim words from that line"}]`
/**
 * Shared by completions and reminders, which both point back to a listed commitment. It has no
 * comma at either end, so the lines that use it add their own.
 */
const COMMITMENT_KEY = '"commitment":"C key from the OPEN COMMITMENTS block, or null"'

/** The end of both extraction prompts: the reply that `parseExtraction` reads. */
export const replyTemplateLines = [
  'Return ONLY one JSON object with this shape, no prose, no markdown:',
  `{"items":[{"kind":"${ITEM_KINDS.join('|')}",`,
  `  "epistemic":"${EPISTEMICS.join('|')}",`,
  '  "subject":"a person, organization or project name, a roster label such as Speaker 2, or self",',
  '  "predicate":"short key: employer, role, status, deadline:<thing>, price:<thing>, fee:<thing>, budget:<thing>, deliverable, interest, preference, objective, concern, decision, location, or another short snake_case key",',
  '  "statement":"one sentence in the language that was spoken","object":"the value, or null",',
  '  "owner":"who must act (commitments only)","counterparty":"to whom it is owed","due":"YYYY-MM-DD or null",',
  '  "known":"K key of the entry in the KNOWN block that is about the same thing, or null",',
  '  "project":"project name or null","valid_from":"YYYY-MM or YYYY-MM-DD or null","confidence":0.0,',
  `  ${evidence(42)}}],`,
  ` "relations":[{"from":"name","to":"name","type":"${RELATION_TYPES.join('|')}","role":"role or null","known":"K key of the former role when this is another one, or null","context":"the project in which the relation holds, or null","valid_from":null,"valid_to":null,${evidence(17)}}],`,
  ` "people":[{"name":"full name","speaker":2,"org":"organization or null",${evidence(20)}}],`,
  ' "organizations":["every company or other organization that an entry above names"],',
  ` "projects":[{"name":"project name","formerly":"its name until now, when it is renamed, or null",${evidence(3)}}],`,
  ` "completions":[{${COMMITMENT_KEY},"statement":"what was delivered","owner":"name",${evidence(8)}}],`,
  ` "reminders":[{${COMMITMENT_KEY},"statement":"the earlier promise that is still not done","owner":"who promised it","due":"its new date when it was moved, or null",${evidence(5)}}],`,
  ` "earlier":[{"promise":"C key, or null when it is not listed","now":"withdrawn|taken over","by":"who takes it over, or null","statement":"what had been promised","owner":"who had promised it",${evidence(9)}}],`,
  ' "gists":[{"speaker":2,"gist":"one line of what this person cared about in this window"}]}',
]
