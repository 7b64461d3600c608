import { existsSync, readFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import { join } from 'node:path'
import { PASSWORD_MIN_CHARS } from '../../common/auth.ts'
import { type Route, routesOf } from '../router.ts'
import { type PageTexts, pageTexts } from './page-texts.ts'

/** What a browser may load, by its place in this project; scripts arrive without their types. */
const SERVED = /^(?:common(?:\/[\w-]+)?|local-services\/\w+\/pages)\/[\w-]+\.(ts|css)$/
/**
 * The path below /source mirrors the project's folders, so relative imports between served scripts
 * resolve to served addresses.
 */
const SCRIPTS = '/source/local-services/accounts/pages'

/** The pages that the application opens in the user's browser. */
export function pageRoutes(): Route[] {
  return routesOf({
    'GET /app/desktop-link': desktopLinkPage,
    'GET /reset': resetPage,
    'GET /source/*': (_, { params }) => sourceFile(params.rest ?? ''),
  })
}

export function authorizePage(request: Request, url: URL): Response {
  // The form has no action, so it posts to the address of the page itself; ticket, provider and
  // redirect_to stay in the query for the POST route.
  return page(request, t => ({
    title: url.searchParams.get('provider') === 'apple' ? t.appleTitle : t.googleTitle,
    body: `
      <p>${t.providerBody}</p>
      <form method="post">
        <label>${t.email}<input name="email" type="email" autocomplete="email" required autofocus></label>
        <button class="main">${t.continue}</button>
      </form>`,
  }))
}

export function refusalPage(request: Request, reason: 'incomplete' | 'otherKind'): Response {
  return page(request, t => ({ title: t.linkTitle, body: `<p>${t[reason]}</p>`, status: 403 }))
}

function desktopLinkPage(request: Request): Response {
  // With intent=signup the button for a new account comes first. The order matters beyond looks:
  // Enter in a field presses the first submit button of its form.
  const isNew = new URL(request.url).searchParams.get('intent') === 'signup'
  return page(request, t => {
    const signIn = `<button value="signin" class="${isNew ? '' : 'main'}">${t.signIn}</button>`
    const create = `<button value="signup" class="${isNew ? 'main' : ''}">${t.createAccount}</button>`
    return {
      title: t.linkTitle,
      script: `${SCRIPTS}/desktop-link.ts`,
      body: `
        <div id="ask">
          <p>${t.linkBody}</p>
          <form>
            <label>${t.email}<input name="email" type="email" autocomplete="email" required autofocus></label>
            <label>${t.password}<input name="password" type="password" required
              autocomplete="${isNew ? 'new' : 'current'}-password"></label>
            ${messages(t, ['refused', 'taken', 'short', 'incomplete', 'locked', 'failed'])}
            ${isNew ? create + signIn : signIn + create}
          </form>
          <div class="or">${t.or}</div>
          <button id="google">${t.withGoogle}</button>
        </div>
        <div id="done" role="status" hidden><p>${t.linkDone}</p><a class="main">${t.openApp}</a></div>`,
    }
  })
}

function resetPage(request: Request): Response {
  return page(request, t => ({
    title: t.resetTitle,
    script: `${SCRIPTS}/reset.ts`,
    body: `
      <div id="ask">
        <p>${t.resetBody}</p>
        <form>
          <label>${t.newPassword}<input name="password" type="password" autocomplete="new-password"
            minlength="${PASSWORD_MIN_CHARS}" required autofocus></label>
          ${messages(t, ['incomplete', 'failed'])}
          <button class="main">${t.save}</button>
        </form>
      </div>
      <div id="done" role="status" hidden><p>${t.resetDone}</p></div>`,
  }))
}

/** Every sentence the script may need stands in the page already; it only shows one. */
export function messages<Name extends string>(
  t: Record<NoInfer<Name>, string>,
  names: readonly Name[],
): string {
  const lines = names.map(name => `<span data-message="${name}" hidden>${t[name]}</span>`)
  return `<p role="alert">${lines.join('')}</p>`
}

/**
 * Title and body go into the page unescaped, so they must be made from our own texts. Without a
 * status the answer is 200.
 */
interface PageParts {
  title: string
  body: string
  script?: string
  status?: number
}

export function page(request: Request, parts: (t: PageTexts) => PageParts): Response {
  const lang = languageOf(request)
  const t = pageTexts[lang]
  const { title, body, script: name, status } = parts(t)
  const html = `<!doctype html>
<html lang="${lang}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<link rel="stylesheet" href="${SCRIPTS}/page.css">
${name ? `<script type="module" src="${name}"></script>` : ''}
<main><h1>${title}</h1>${body}</main>
<footer>${t.localNote}</footer>
</html>`
  // The policy allows scripts and styles only from this origin and blocks inline ones, so a page's
  // behaviour belongs in its script file and its looks in page.css.
  return new Response(html, {
    status,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Content-Security-Policy': "default-src 'self'; media-src blob:; frame-ancestors 'none'",
      'Referrer-Policy': 'no-referrer',
    },
  })
}

export function languageOf(request: Request): 'en' | 'ja' {
  // The query wins over the browser's header, and only the beginning counts: 'ja-JP,en;q=0.8'
  // gives ja, 'en-US,ja;q=0.9' gives en.
  const asked = new URL(request.url).searchParams.get('lang') ?? request.headers.get('accept-language') ?? ''
  return asked.toLowerCase().startsWith('ja') ? 'ja' : 'en'
}

function sourceFile(path: string): Response {
  // The pattern lets no dots into folder names, so a path with .. gets 404 before the disk is
  // asked. For common/auth.ts the kind is ts.
  const kind = SERVED.exec(path)?.[1]
  const file = join(import.meta.dirname, '../..', path)
  if (!kind || !existsSync(file)) return new Response(null, { status: 404 })
  const text = readFileSync(file, 'utf8')
  const type = kind === 'css' ? 'text/css' : 'text/javascript'
  // no-cache lets the browser keep the file but makes it ask again before each use, so an edited
  // script is not served stale.
  const headers = { 'Content-Type': `${type}; charset=utf-8`, 'Cache-Control': 'no-cache' }
  return new Response(kind === 'css' ? text : withoutTypes(text), { headers })
}

function withoutTypes(source: string): string {
  const warn = process.emitWarning
  // Node.js calls the function experimental at its first use, which would stand in the user's terminal
  process.emitWarning = () => {}
  try {
    // Runs synchronously, so no other code can lose a warning meanwhile; the finally puts the
    // function back even when the source cannot be parsed.
    return stripTypeScriptTypes(source)
  } finally {
    process.emitWarning = warn
  }
}
