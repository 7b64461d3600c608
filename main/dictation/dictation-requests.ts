/*
 * Answers the requests of the main window and the pill window by forwarding them to the dictation
 * app. Main window handlers, apart from those that need no app, first wait for load, then look up
 * the current account or its history, and fall back to empty values when there is none. Pill
 * handlers never wait: before the app is loaded they do nothing. Values from a page are checked or
 * narrowed here where the code behind relies on their shape.
 */
import { execFile } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type { HistoryField } from '../../bridge/dictation.ts'
import { computeHistoryStats, searchHistory } from '../../common/dictation/history.ts'
import { emptyLexicon } from '../../common/dictation/lexicon.ts'
import { enableSettings } from '../../common/dictation/settings.ts'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { isRecord, ownValue } from '../../common/values.ts'
import { writeClipboardText } from '../../platform/clipboard.ts'
import type { Handle } from '../basics/requests.ts'
import type { DictationApp } from './dictation-app.ts'
import { systemFacts } from './helper/system-facts.ts'

/** Until the application behind ours has the focus again. */
const FOCUS_RETURNS_MS = 350
const PRIVACY_PANE = 'x-apple.systempreferences:com.apple.preference.security?'
const PANES = {
  microphone: `${PRIVACY_PANE}Privacy_Microphone`,
  inputMonitoring: `${PRIVACY_PANE}Privacy_ListenEvent`,
  accessibility: `${PRIVACY_PANE}Privacy_Accessibility`,
  keyboard: 'x-apple.systempreferences:com.apple.Keyboard-Settings.extension',
}

interface RequestDeps {
  state: () => DictationStatus
  /** Resolves once the asking user's stores are open. */
  load: () => Promise<DictationApp>
  hideMainWindow: () => Promise<void>
}

export function registerDictationHandlers(
  handle: Handle,
  { state, load, hideMainWindow }: RequestDeps,
): void {
  // Looked up anew for each request, so a handler doesn't hold on to an account that has since
  // been replaced.
  const account = async () => (await load()).account
  const history = async () => (await account())?.history
  const textOf = async (id: string, field: HistoryField) =>
    (await history())?.get(id)?.[field === 'raw' ? 'raw' : 'text']
  // Turns a finished step into the answer true, whatever its result. It doesn't wait for a
  // promise, so callers await first where completion matters.
  const done = (_: unknown) => true

  handle('dictation', {
    getState: state,
    setSettings: async changes => (await load()).saveSettings(changes),
    async enable(on) {
      const app = await load()
      // Released before saving, because the save ends in #applyEnabled, which stops the helper
      // only if nothing holds it.
      app.onboardingHold = false
      if (!on) return app.saveSettings({ enabled: false })
      // all of them would bring back the old key while a new one is still being saved
      const { enabled, onboarded, launchAtLogin, launchAtLoginDecided } = enableSettings(app.settings())
      return app.saveSettings({ enabled, onboarded, launchAtLogin, launchAtLoginDecided })
    },
    async requestPermission(kind) {
      const app = await load()
      // The kind 'start' asks for no permission: it holds and starts the helper, then requests the
      // current permissions, which arrive later as an event.
      if (kind !== 'start') return done(app.helper.send({ cmd: 'requestPermission', kind }))
      app.onboardingHold = true
      app.helper.start()
      return done(app.helper.send({ cmd: 'permissions' }))
    },
    openPermissionPane(kind) {
      // Only the table's own keys count, so an unknown kind gives false, as does any platform but
      // macOS. True means that the open command was launched, not that the pane appeared.
      const pane = process.platform === 'darwin' && ownValue(PANES, kind)
      return pane ? done(execFile('open', [pane], () => {})) : false
    },
    systemFacts,
    recorder: {
      async start() {
        const app = await load()
        // With dictation off, recording a key needs the hold; with it on, the helper runs anyway.
        // An earlier hold from the set-up is kept.
        app.onboardingHold ||= !app.settings().enabled
        app.helper.start()
        return app.helper.send({ cmd: 'record', on: true })
      },
      stop: async () => (await load()).helper.send({ cmd: 'record', on: false }),
    },
    lexicon: {
      get: async () => (await account())?.lexicon.current ?? emptyLexicon(),
      set: async lexicon => (await account())?.lexicon.save(lexicon) ?? emptyLexicon(),
    },
    history: {
      async list({ query, offset = 0, limit = Infinity } = {}) {
        const all = (await history())?.all() ?? []
        const matches = searchHistory(all, query)
        // A negative offset counts as 0. With 120 entries of which 45 match, offset 40 and limit
        // 20 return 5 rows, total 120 and matched 45.
        const from = Math.max(0, offset)
        return { rows: matches.slice(from, from + limit), total: all.length, matched: matches.length }
      },
      stats: async () => computeHistoryStats((await history())?.all() ?? [], Date.now()),
      delete: async id => done((await history())?.delete(id)),
      clear: async () => done((await history())?.clear()),
      // Only 'down' is stored; any other value clears earlier feedback. Null comes back when there
      // is no history.
      feedback: async (id, feedback) =>
        (await history())?.update(id, { feedback: feedback === 'down' ? feedback : null }) ?? null,
      clip: async id => (await history())?.readClip(id) ?? null,
      transcribeAgain: async id => (await load()).transcribeAgain(id),
      async copy(id, field) {
        const text = await textOf(id, field)
        return text ? done(await writeClipboardText(text)) : false
      },
      async saveAsNote(id) {
        // One account supplies both the text and the inbox, so a change of user in between can't
        // put one user's text into another's notes.
        const own = await account()
        const text = own?.history?.get(id)?.text
        return text ? done(await own.inbox.saveNote(text)) : false
      },
      async paste(id, field) {
        const { controller, helper } = await load()
        // The text is fetched and the helper checked before the window is hidden, so both refusals
        // reach a window that is still visible.
        const text = await textOf(id, field)
        if (!text) return 'noText'
        // the window stays, to say that it failed
        if (helper.status !== 'ready') return 'appError'
        // Hiding gives the focus back to the application behind, and the pause lets that happen
        // before the text is sent there.
        await hideMainWindow()
        await sleep(FOCUS_RETURNS_MS)
        return controller.pasteText(text)
      },
    },
  })
}

/** No other page may feed a dictation or press the pill's buttons. There is no pill before `loaded` has the app. */
export function registerPillHandlers(handle: Handle, loaded: () => DictationApp | undefined): void {
  const controller = () => loaded()?.controller
  // Number.isFinite converts nothing, so NaN, a numeric string or a missing value all become
  // undefined.
  const finite = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined)
  // Both capture routes meet here. A frame without a byte array is dropped, and Buffer.from copies
  // the bytes, so the controller's buffer is independent of the incoming array.
  const onFrame = (pcm: unknown, rms: unknown, at: unknown, late?: unknown) => {
    if (pcm instanceof Uint8Array)
      controller()?.onFrame(Buffer.from(pcm), finite(rms), finite(at), finite(late))
  }
  handle(
    'dictation',
    {
      capture: {
        audio: (pcm, rms, meta) => onFrame(pcm, rms, meta?.at, meta?.ctx),
        // Frames from the port carry no late value, so the controller receives undefined for it.
        openPort: frame => isRecord(frame) && onFrame(frame.pcm, frame.rms, frame.at),
        failed(name) {
          // The name comes from the page, so it is turned into a string and cut to 40 characters
          // for the log.
          console.warn(`[Dictation] microphone failed: ${String(name).slice(0, 40)}`)
          controller()?.onMicrophoneFailed()
        },
      },
      pill: {
        ready: () => loaded()?.pillWindow.onReady(),
        dismiss: () => controller()?.cancelFromPill(),
        expired: () => controller()?.pill.expire(),
        finish: () => controller()?.finish(),
        async undo(undoId) {
          const app = loaded()
          // The notice goes at once, without waiting for the lexicon, and also when no account is
          // left to undo in.
          app?.controller.pill.dismiss()
          if (app?.account) await app.learner.undo(app.account.lexicon, undoId)
        },
      },
    },
    window => loaded()?.pillWindow.isPill(window) ?? false,
  )
}
