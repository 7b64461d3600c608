/*
 * Turns an outline into PDF bytes by writing it as an HTML page and letting an installed browser
 * print that page without a window. The page, the browser's profile and the finished PDF share one
 * fresh temporary folder, which is removed whether or not printing worked. The markup is put
 * together as plain strings, and text passed through the tag helper is escaped there.
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { browserFolder, findBrowser } from '../../platform/browser/browser-program.ts'
import type { Outline, Section } from './outline.ts'

const PRINT_TIMEOUT_MS = 100_000
const STYLE = `
  @page { size: A4; margin: 20mm }
  body { font: 10pt/1.5 sans-serif; font-variant-ligatures: none; overflow-wrap: anywhere }
  h1 { font-size: 17pt } h2 { font-size: 12pt; margin: 16pt 0 4pt; break-after: avoid }
  h1, h2, p, li, td { unicode-bidi: plaintext }
  p, li { margin: 2pt 0 } li { margin-inline-start: 14pt }
  table { width: 100%; border-collapse: collapse; table-layout: fixed }
  th, td { padding: 3pt 5pt; border: 0.5pt solid #999; text-align: start; vertical-align: top }
  .wide { width: 66% } footer { margin-top: 16pt; color: #666; font-size: 8pt }`

/** Printed by the installed browser, which lays out every script and embeds the fonts for it. */
export async function pdfOf(outline: Outline): Promise<Buffer> {
  const browser = findBrowser()
  if (!browser) throw new Error('No browser is installed that could print the minutes.')
  const temporary = browserFolder(browser, tmpdir())
  // mkdtemp creates just the last folder of its path, so the parent must exist first.
  await mkdir(temporary, { recursive: true })
  const folder = await mkdtemp(join(temporary, 'tavrine-minutes-'))
  try {
    const [page, pdf] = [join(folder, 'minutes.html'), join(folder, 'minutes.pdf')]
    await writeFile(page, htmlOf(outline))
    // With a profile in the temporary folder, the run stays apart from a browser the user has
    // open. Chromium refuses to start as root with its sandbox on, and getuid doesn't exist on
    // Windows, hence the optional call.
    const switches = [
      '--headless',
      '--no-first-run',
      '--disable-background-networking',
      '--no-pdf-header-footer',
      `--user-data-dir=${join(folder, 'profile')}`,
      `--print-to-pdf=${pdf}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ]
    await promisify(execFile)(browser, [...switches, pathToFileURL(page).href], { timeout: PRINT_TIMEOUT_MS })
    // The await matters: without it, the finally block would start deleting the folder while the
    // file is still being read.
    return await readFile(pdf)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/**
 * Ampersands are replaced first, or the one that begins an escaped "less than" would be escaped
 * again. Attributes go in as they are.
 */
const tag = (name: string, text: string, attributes = '') =>
  `<${name}${attributes}>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</${name}>`

function htmlOf({ lang, kind, title, facts, sections, notice }: Outline): string {
  return [
    `<!doctype html><html lang="${lang}"><meta charset="utf-8">${tag('title', title)}<style>${STYLE}</style>`,
    `<h1>${kind}: ${tag('bdi', title)}</h1>`,
    ...facts.map(([label, value]) => `<p>${tag('b', `${label}:`)} ${tag('bdi', value)}</p>`),
    ...sections.map(section => tag('h2', section.heading) + bodyOf(section)),
    tag('footer', notice),
  ].join('\n')
}

function bodyOf(section: Section): string {
  if ('lines' in section)
    return section.lines
      .map(({ text, isBullet }) => (isBullet ? tag('li', text, ' dir="auto"') : tag('p', text)))
      .join('')
  // The wide column takes 66%, and the others share the rest equally: 17% each in a table of
  // three.
  const head = section.columns.map((text, i) =>
    tag('th', text, i === section.wideColumn ? ' class="wide"' : ''),
  )
  const rows = section.rows.map(cells => `<tr>${cells.map(text => tag('td', text)).join('')}</tr>`)
  return `<table><thead><tr>${head.join('')}</tr></thead>${rows.join('')}</table>`
}
