import { nameOf } from './browser-controls.ts'

/**
 * What is copied from a page looks as text does elsewhere: without the window's colours, which nobody can read on white
 * paper, and as plain text with the signs of its lists. Editors and fields have their own way.
 */
export function copyAsText(): void {
  // the browser's own way leaves out what has come since it was used last, and fails beside an open note
  window.addEventListener('keydown', event => {
    const { target, ctrlKey, metaKey, altKey, shiftKey } = event
    const isField = target instanceof Element && target.matches(':read-write, [readonly]')
    const isSelectAll = (ctrlKey || metaKey) && !altKey && !shiftKey && /^a$/i.test(nameOf(event))
    if (event.defaultPrevented || isField || !isSelectAll) return
    event.preventDefault()
    getSelection()?.selectAllChildren(document.body)
  })
  window.addEventListener('copy', event => {
    const selection = getSelection()
    const isField = event.target instanceof Element && event.target.matches('input, textarea')
    // its text is empty beside an open note
    if (event.defaultPrevented || isField || !event.clipboardData || selection?.type !== 'Range') return
    const range = selection.getRangeAt(0)
    const page = document.createElement('div')
    page.append(...wholeParts(range).flatMap(node => copyOf(node, range)))
    // who marks nothing but a citation wants that
    if (!page.textContent?.trim()) page.textContent = String(selection)
    event.preventDefault()
    event.clipboardData.setData('text/html', page.innerHTML)
    event.clipboardData.setData('text/plain', plainText(page))
  })
}

/** Items, cells and lines of code are copied with what they are part of, a few words within one without it. */
function wholeParts(range: Range): Node[] {
  const { commonAncestorContainer: container } = range
  const element = container instanceof Element ? container : container.parentElement
  const isPart = element?.matches('ul, ol, thead, tbody, tr')
  const whole = range.toString().includes('\n')
    ? element?.closest('pre')
    : isPart && element?.closest('ul, ol, table')
  return whole ? [whole] : container instanceof Text ? [container] : [...container.childNodes]
}

/** The selected part of what shows, with the meaning of its elements but not their looks. */
function copyOf(node: Node, range: Range): Node[] {
  if (!range.intersectsNode(node)) return []
  if (node instanceof Text) {
    const end = node === range.endContainer ? range.endOffset : node.length
    const marked = node.data.slice(node === range.startContainer ? range.startOffset : 0, end)
    const next = node.nextSibling
    const text = next && isCitation(next) && range.intersectsNode(next) ? marked.replace(/ $/, '') : marked
    // who marks a whole line also touches the next, and between the parts of the page are line breaks of its source
    if (!text || node.parentNode === document.body) return []
    if (node.parentElement?.closest('pre')) return [new Text(text)]
    return text
      .split('\n')
      .flatMap((line, i) => [...(i > 0 ? [document.createElement('br')] : []), new Text(line)])
  }
  if (!(node instanceof HTMLElement)) return []
  const { display, userSelect } = getComputedStyle(node)
  if ((display !== 'contents' && !node.checkVisibility()) || userSelect === 'none') return []
  // who marks everything means the page, not the ways to others
  if (node.localName === 'nav' || isCitation(node)) return []
  // the hidden label of a note's box repeats the text that stands beside it
  if (node.matches('[data-checked] > label > span')) return []
  if (node instanceof HTMLInputElement) {
    if (node.type !== 'checkbox') return []
    const sign = checkSign(node.checked)
    // the notes draw a box again only for an item
    return node.parentElement?.localName === 'li' ? [sign] : [...sign.childNodes]
  }
  const content = [...node.childNodes].flatMap(child => copyOf(child, range))
  if (content.length === 0 && !node.matches('br, hr, td, th')) return []
  if (node.matches('[data-checked] > div, [data-checked] > div > p:first-child')) return content
  // these mean nothing, but what stands apart on the page would run together
  if (node.matches('span, button, label, time, bdi'))
    return display === 'inline' || /^$| $/.test(content.map(part => part.textContent).join(''))
      ? content
      : [...content, new Text(' ')]
  const copy = document.createElement(node.localName)
  copy.append(...content)
  if (node instanceof HTMLAnchorElement) copy.setAttribute('href', node.href)
  if (copy instanceof HTMLLIElement && node.parentElement instanceof HTMLOListElement)
    copy.value = node.parentElement.start + [...node.parentElement.children].indexOf(node)
  // by these the notes know their own boxes again
  const box = node.querySelector<HTMLInputElement>(':scope > [type="checkbox"]')
  if (copy instanceof HTMLLIElement && box)
    Object.assign(copy.dataset, { type: 'taskItem', checked: box.checked })
  if (copy.querySelector(':scope > [data-type="taskItem"]')) copy.dataset.type = 'taskList'
  return [copy]
}

/** Not by `user-select`: a triple click would mark the text only up to there. */
const isCitation = (node: Node | null) => node instanceof Element && node.matches('[data-citation]')

/** What a check box is in other programs, which drop it or set it on a line of its own. */
export function checkSign(checked: boolean | undefined): HTMLElement {
  const sign = document.createElement('span')
  sign.dataset.checkSign = ''
  sign.textContent = checked ? '☑ ' : '☐ '
  return sign
}

/** For programs without formatting. The page is used up. */
export function plainText(page: HTMLElement): string {
  for (const item of page.querySelectorAll('li')) addSign(item)
  // paragraphs have empty lines between them
  for (const paragraph of page.querySelectorAll('li p')) {
    const line = document.createElement('div')
    line.append(...paragraph.childNodes)
    paragraph.replaceWith(line)
  }
  page.style.whiteSpace = 'pre-wrap'
  document.body.append(page)
  // biome-ignore lint/performance/useDomNodeTextContent: only this has lines and the columns of tables
  const text = page.innerText
  page.remove()
  return text.replace(/ +(?=\n)|^\n+|\n+$/g, '')
}

function addSign(item: HTMLLIElement): void {
  const words = document.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode()
  if (!words) return
  let indent = ''
  for (let outer = item.parentElement?.closest('li'); outer; outer = outer.parentElement?.closest('li'))
    indent += '  '
  const list = item.parentElement
  const number =
    list instanceof HTMLOListElement && (item.value || list.start + [...list.children].indexOf(item))
  const text = words.nodeValue!.replace(/^☐/, '[ ]').replace(/^☑/, '[x]')
  words.nodeValue = `${indent}${number === false ? '-' : `${number}.`} ${text}`
}
