import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'

/** Plain text, with every line and space where it was. Indented lines are code or data, whose columns have a meaning. */
export function pastedText(text: string, at: ResolvedPos): Slice {
  const { schema } = at.doc.type
  const { paragraph, codeBlock, hardBreak } = schema.nodes
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  if (lines.length > 1 && lines.some(line => /^(?: {2}|\t)\s*\S/.test(line)))
    return new Slice(
      Fragment.from(codeBlock!.create(null, schema.text(lines.join('\n').replace(/\n+$/, '')))),
      0,
      0,
    )
  const stanzas: Node[][] = [[]]
  for (const [i, line] of lines.entries()) {
    const stanza = stanzas.at(-1)!
    if (!line && i > 0) stanzas.push([])
    else if (line)
      stanza.push(...(stanza.length > 0 ? [hardBreak!.create()] : []), schema.text(line, at.marks()))
  }
  return new Slice(Fragment.from(stanzas.map(stanza => paragraph!.create(null, stanza))), 1, 1)
}
