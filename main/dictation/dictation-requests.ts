import { execFile } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type { HistoryField } from '../../bridge/dictation.ts'
import { computeHistoryStats, searchHistory } from '../../common/dictation/history.ts'
import { emptyLexicon } from '../../common/dictation/lexicon.ts'
import { enableSettings } from '../../common/dictation/settings.ts'
import { isRecord, ownValue } from '../../common/values.ts'
import { writeClipboardText } from '../../platform/clipboard.ts'
import type { Handle } from '../basics/requests.ts'
import type { DictationApp } from './dictation-app.ts'
import { systemFacts } from './helper/system-facts.ts'
import { transcribeAgain } from './history/transcribe-again.ts'

/** Until the application behind ours has the focus again. */
const FOCUS_RETURNS_MS = 350
const PRIVACY_PANE = 'x-apple.systempreferences:com.apple.preference.security?'
const PANES = {
  microphone: `${PRIVACY_PANE}Privacy_Microphone`,
  inputMonitoring: `${PRIVACY_PANE}Privacy_ListenEvent`,
  accessibility: `${PRIVACY_PANE}Privacy_Accessibility`,
  keyboard: 'x-apple.systempreferences:com.apple.Keyboard-Settings.extension',
}

export function registerDictationHandlers(
  handle: Handle,
  app: DictationApp,
  hideMainWindow: () => Promise<void>,
): void {
  const { helper, controller } = app
  const history = () => app.account?.history
  const textOf = (id: string, field: HistoryField) => history()?.get(id)?.[field === 'raw' ? 'raw' : 'text']
  const done = (_: unknown) => true

  handle('dictation', {
    getState: () => app.state(),
    setSettings: changes => app.saveSettings(changes),
    enable(on) {
      app.onboardingHold = false
      return app.saveSettings(on ? enableSettings(app.settings()) : { enabled: false })
    },
    requestPermission(kind) {
      if (kind === 'start') {
        app.onboardingHold = true
        helper.start()
      }
      return done(helper.send(kind === 'start' ? { cmd: 'permissions' } : { cmd: 'requestPermission', kind }))
    },
    openPermissionPane(kind) {
      const pane = process.platform === 'darwin' && ownValue(PANES, kind)
      return pane ? done(execFile('open', [pane], () => {})) : false
    },
    systemFacts,
    recorder: {
      start() {
        app.onboardingHold ||= !app.settings().enabled
        helper.start()
        return helper.send({ cmd: 'record', on: true })
      },
      stop: () => helper.send({ cmd: 'record', on: false }),
    },
    lexicon: {
      get: () => app.account?.lexicon.current ?? emptyLexicon(),
      set: lexicon => app.account?.lexicon.save(lexicon) ?? emptyLexicon(),
    },
    history: {
      async list({ query, offset = 0, limit = Infinity } = {}) {
        await app.account?.opened
        const all = history()?.all() ?? []
        const matches = searchHistory(all, query)
        const from = Math.max(0, offset)
        return { rows: matches.slice(from, from + limit), total: all.length, matched: matches.length }
      },
      stats: () => computeHistoryStats(history()?.all() ?? [], Date.now()),
      delete: id => done(history()?.delete(id)),
      clear: () => done(history()?.clear()),
      feedback: (id, feedback) =>
        history()?.update(id, { feedback: feedback === 'down' ? feedback : null }) ?? null,
      clip: id => history()?.readClip(id) ?? null,
      transcribeAgain: id => app.account && transcribeAgain(app, app.account, id),
      async copy(id, field) {
        const text = textOf(id, field)
        return text ? done(await writeClipboardText(text)) : false
      },
      async saveAsNote(id) {
        const text = textOf(id, 'text')
        return text ? done(await app.account?.saveNote(text)) : false
      },
      async paste(id, field) {
        const text = textOf(id, field)
        if (!text) return 'noText'
        await hideMainWindow()
        await sleep(FOCUS_RETURNS_MS)
        return controller.pasteText(text)
      },
    },
  })
}

/** No other page may feed a dictation or press the pill's buttons. */
export function registerPillHandlers(handle: Handle, app: DictationApp): void {
  const { controller, pillWindow } = app
  const finite = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined)
  const onFrame = (pcm: unknown, rms: unknown, at: unknown, late?: unknown) => {
    if (pcm instanceof Uint8Array) controller.onFrame(Buffer.from(pcm), finite(rms), finite(at), finite(late))
  }
  handle(
    'dictation',
    {
      capture: {
        audio: (pcm, rms, meta) => onFrame(pcm, rms, meta?.at, meta?.ctx),
        openPort(port) {
          port.onmessage = frame =>
            isRecord(frame) && frame.type === 'frame' && onFrame(frame.pcm, frame.rms, frame.at)
        },
        failed(name) {
          console.warn(`[Dictation] microphone failed: ${String(name).slice(0, 40)}`)
          controller.onMicrophoneFailed()
        },
      },
      pill: {
        ready: () => pillWindow.onReady(),
        dismiss: () => controller.cancelFromPill(),
        expired: () => controller.pill.expire(),
        finish: () => controller.finish(),
        async undo(undoId) {
          controller.pill.dismiss()
          if (app.account) await app.learner.undo(app.account.lexicon, undoId)
        },
      },
    },
    pillWindow.isPill,
  )
}
