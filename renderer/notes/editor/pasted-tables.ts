const BLOCKS = 'p + p, div + div, ul, ol, pre, blockquote, h1, h2, h3, h4, h5, h6'

/** The editor has no tables: each row becomes a line, so that cells don't run together. */
export function tablesAsLines(html: string): string {
  if (!/<table/i.test(html)) return html
  // inert: nothing in it runs or loads
  const page = new DOMParser().parseFromString(html, 'text/html')
  // inner ones first, since mails are laid out in tables of tables
  for (const table of [...page.querySelectorAll('table')].reverse()) {
    const rows = [...table.rows].filter(row => row.textContent.trim())
    const cells = rows.flatMap(row => [...row.cells])
    if (cells.some(cell => cell.querySelector(BLOCKS))) {
      table.outerHTML = cells.map(cell => `<div>${cell.innerHTML}</div>`).join('')
    } else {
      const lines = rows.map(row => [...row.cells].map(inlineContent).join(' | '))
      table.outerHTML = `<p>${lines.join('<br>')}</p>`
    }
  }
  return page.body.innerHTML
}

function inlineContent(cell: HTMLElement): string {
  for (const block of cell.querySelectorAll('p, div')) block.replaceWith(...block.childNodes)
  for (const lineBreak of cell.querySelectorAll('br')) lineBreak.replaceWith(' ')
  return cell.innerHTML.trim()
}
