/*
 * Serves the HTML shells of the share viewer and of the live relay's settings, in the reader's
 * language. Neither handler looks anything up: the pages' scripts do the fetching, and they find
 * their places by the element names, ids and `hidden` attributes written here, so markup and
 * scripts must change together.
 */
import { languageOf, messages, page } from '../accounts/pages.ts'
import type { Route } from '../router.ts'
import { sharingTexts } from './page-texts.ts'

const SCRIPTS = '/source/local-services/sharing/pages'

/** The page behind a share link, and the one that turns the live relay on and off. */
export function sharingPageRoutes(): Route[] {
  const livePaths = ['/app/settings', '/live', '/ja/live']
  return [
    { method: 'GET', path: '/m/:id', answer: viewerPage },
    ...livePaths.map((path): Route => ({ method: 'GET', path, answer: livePage })),
  ]
}

/** The same for every share: its script fetches the envelope and opens it with the key from the fragment. */
function viewerPage(request: Request): Response {
  const t = sharingTexts[languageOf(request)]
  // The names that the viewer script throws as `FormError`; the two lists have to agree.
  const failures = [
    'wrongPassword',
    'notFound',
    'expired',
    'missingKey',
    'keyMismatch',
    'mediaFailed',
    'failed',
  ] as const
  // Form and article both start hidden. The script shows the form only for an envelope with a
  // password, and the article once the meeting has been read.
  return page(request, () => ({
    title: t.shareTitle,
    script: `${SCRIPTS}/viewer.ts`,
    body: `
      <link rel="stylesheet" href="${SCRIPTS}/viewer.css">
      <form hidden>
        <p>${t.locked}</p>
        <label>${t.password}<input name="password" type="password" autocomplete="off" required></label>
        <button class="main">${t.open}</button>
      </form>
      ${messages(t, failures)}
      <article hidden>
        <p id="facts"></p>
        <div id="media"><p role="status" hidden>${t.mediaLoading}</p></div>
        <section id="summary"><h2>${t.summary}</h2><div></div></section>
        <section id="transcript"><h2>${t.transcript}</h2></section>
      </article>`,
  }))
}

function livePage(request: Request): Response {
  // The path decides first, so `/ja/live` is Japanese whatever the request's own language is.
  const t = sharingTexts[request.url.includes('/ja/') ? 'ja' : languageOf(request)]
  // The script uses the pressed button's value both as the setting and as the message to show, so
  // `on` and `off` must match the `data-message` names.
  return page(request, () => ({
    title: t.liveTitle,
    script: `${SCRIPTS}/live-settings.ts`,
    body: `
      <p>${t.liveBody}</p>
      <form>
        <label>${t.email}<input name="email" type="email" autocomplete="email" required autofocus></label>
        <label>${t.password}<input name="password" type="password" autocomplete="current-password" required></label>
        ${messages(t, ['refused', 'failed'])}
        <p role="status"><span data-message="on" hidden>${t.isOn}</span><span data-message="off" hidden>${t.isOff}</span></p>
        <button value="on" class="main">${t.turnOn}</button><button value="off">${t.turnOff}</button>
      </form>`,
  }))
}
