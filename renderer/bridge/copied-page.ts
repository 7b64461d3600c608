/**
 * What is copied from a page looks as text does elsewhere: without the window's colours, which nobody can read on white
 * paper, and as plain text with the signs of its lists. Editors and fields have their own way.
 */
export function copyAsText(): void {
  window.addEventListener('copy', event => {
    const selection = getSelection()
    const isField = event.target instanceof Element && event.target.matches('input, textarea')
    if (event.defaultPrevented || isField || !event.clipboardData || !selection?.toString()) return
    event.preventDefault()
    event.clipboardData.setData('text/plain', plainText(selection))
    event.clipboardData.setData('text/html', plainHtml(selection.getRangeAt(0)))
  })
}

const ITEM = '\ue000'
const INDENT = '\ue001'

/** The browser knows how a page's parts stand to each other, but not what marks an item. */
function plainText(selection: Selection): string {
  const range = selection.getRangeAt(0)
  const items = [...document.querySelectorAll('li')].filter(
    item => range.intersectsNode(item) && !item.contains(range.commonAncestorContainer),
  )
  const signs = items.map(item => {
    const sign = document.createTextNode(signOf(item))
    const words = document.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode()
    words?.parentNode?.insertBefore(sign, words)
    return sign
  })
  const first = items.findLastIndex(item => item.contains(range.startContainer))
  const text = (signs[first]?.data ?? '') + selection.toString()
  for (const sign of signs) sign.remove()
  return text
    .replace(/\s*\ue000/g, '\n')
    .replaceAll(INDENT, '  ')
    .replace(/^\n/, '')
}

function signOf(item: HTMLLIElement): string {
  const box = item.querySelector<HTMLInputElement>(':scope > input[type=checkbox]')
  const list = item.parentElement
  let depth = 0
  for (let outer = list?.closest('li'); outer; outer = outer.parentElement?.closest('li')) depth++
  const number = list instanceof HTMLOListElement && list.start + [...list.children].indexOf(item)
  return `${ITEM}${INDENT.repeat(depth)}${number ? `${number}.` : '-'} ${box ? `[${box.checked ? 'x' : ' '}] ` : ''}`
}

function plainHtml(range: Range): string {
  const { commonAncestorContainer: container } = range
  const buttons = [...document.querySelectorAll('button')].filter(
    button => getComputedStyle(button).userSelect === 'none',
  )
  for (const button of buttons) button.dataset.uncopied = ''
  const page = document.createElement('div')
  page.append(range.cloneContents())
  for (const button of buttons) delete button.dataset.uncopied

  for (const element of page.querySelectorAll('*')) {
    if (element.matches('svg, [data-uncopied]')) element.remove()
    else if (element instanceof HTMLInputElement) element.replaceWith(element.checked ? '☑ ' : '☐ ')
    else if (element instanceof HTMLButtonElement) element.replaceWith(...element.childNodes)
    for (const { name } of [...element.attributes])
      if (name !== 'href' && name !== 'start') element.removeAttribute(name)
  }
  if (page.firstElementChild?.matches('li') && container instanceof Element) {
    const list = container.cloneNode() as Element
    list.append(...page.childNodes)
    page.append(list)
  }
  const html = page.innerHTML
  return html.includes('\n') ? `<div style="white-space: pre-wrap">${html}</div>` : html
}
