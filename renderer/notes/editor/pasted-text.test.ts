/*
 * Sends one slice with a paragraph and a code block through withLinks, then gathers the text nodes
 * that carry a link and compares them in document order. That the file name keeps its place in the
 * text is checked apart.
 */
import { Fragment, Slice } from '@tiptap/pm/model'
import { expect, test } from 'vitest'
import { noteSchema as schema } from './note-schema.ts'
import { withLinks } from './pasted-text.ts'

test('addresses in pasted text become links, but not in code, in links or in file names', () => {
  const { bold, code, link } = schema.marks
  const { codeBlock, paragraph } = schema.nodes
  const address = 'https://example.com/a_(b)'
  // The comma belongs to the query, so this must come out as one link and not be cut before the
  // second @ address.
  const guests = 'https://example.com/new?to=a@example.com,b@example.com'
  const { content } = withLinks(
    new Slice(
      Fragment.from([
        paragraph!.create(null, [
          schema.text(`see ${address}, www.example.com or main.py: `, [bold!.create()]),
          schema.text(address, [code!.create()]),
          schema.text(address, [link!.create({ href: 'https://example.org' })]),
          schema.text(`Name,ann@example.com 詳細はhttps://example.com/b ${guests}`),
        ]),
        codeBlock!.create(null, schema.text(address)),
      ]),
      1,
      1,
    ),
  )
  // An entry holds the text, the address and the mark names in the order that the node keeps them.
  const links: string[][] = []
  content.descendants(node => {
    const mark = link!.isInSet(node.marks)
    if (mark) links.push([node.text!, mark.attrs.href, ...node.marks.map(({ type }) => type.name)])
  })
  expect(links).toEqual([
    [address, address, 'link', 'bold'],
    ['www.example.com', 'http://www.example.com', 'link', 'bold'],
    [address, 'https://example.org', 'link'],
    ['ann@example.com', 'mailto:ann@example.com', 'link'],
    ['https://example.com/b', 'https://example.com/b', 'link'],
    [guests, guests, 'link'],
  ])
  expect(content.textBetween(0, content.size)).toContain('or main.py: https')
})
