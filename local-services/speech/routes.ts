/*
 * Connects the speech sockets with whatever produces their words. A script that a test has queued
 * comes first; otherwise the expected language chooses between the recogniser and the wordless
 * one. With `control`, connections are also tracked, so that faults can reach them and tests can
 * read what they received.
 */
import { json, type Route, type SocketRoute } from '../router.ts'
import { serveBackup } from './backup-connection.ts'
import { speechFaults } from './faults.ts'
import { LiveConnection } from './live-connection.ts'
import { startWordlessRecogniser } from './no-words.ts'
import { startRecogniser } from './recogniser/process.ts'
import { expectsEnglish, type Heard, type Recogniser } from './recognition.ts'
import { playScript, scriptedWords } from './scripted-words.ts'

const REMEMBERED = 200

/**
 * Real-time speech recognition. With `control`, tests may order words for the next connection at
 * "/control/speech-scripts" (for the backup with "?engine=backup", for the next whole file with
 * "?engine=file"), faults at "/control/speech-faults", and read what came in at
 * "/control/speech-connections".
 */
export function speechService(control = false) {
  const open = new Set<LiveConnection>()
  const received: LiveConnection['received'][] = []
  const scripts = scriptedWords()
  const faults = speechFaults(fault => {
    for (const connection of open) connection.fail(fault)
  })

  const socketRoute: SocketRoute = {
    path: '/speech/transcribe-websocket',
    connect: socket => {
      // Taken on connecting, not when the configuration arrives, so scripts are handed out in the
      // order of connections, and one that never sends a configuration uses its script up too.
      const script = scripts.take('main')
      const connection = new LiveConnection(socket, (configuration, report, lost) => {
        if (script) return playScript(script, report)
        return recognise(expectsEnglish(configuration.language_hints), report, lost)
      })
      // Without `control` both `open` and `received` stay empty.
      if (!control) return
      open.add(connection)
      socket.on('close', () => open.delete(connection))
      received.push(connection.received)
      // The 201st connection pushes out the oldest record.
      if (received.length > REMEMBERED) received.shift()
      const fault = faults.take()
      if (fault) connection.fail(fault)
    },
  }
  const controlRoutes: Route[] = [
    ...scripts.routes,
    ...faults.routes,
    { method: 'GET', path: '/control/speech-connections', answer: () => json(received) },
  ]
  const backupRoute: SocketRoute = {
    path: '/speech-backup/v1/listen',
    connect: (socket, request) => {
      // a script is spoken on the system's lane
      const script = scripts.take('backup')
      // The script is taken once per socket, outside this callback, so that lanes don't each use
      // one up. A lane with an empty script still reports how much it has heard.
      serveBackup(socket, request, (lane, language, report, lost) => {
        if (script) return playScript(lane === 1 ? script : [], report)
        return recognise(/^(?:en|multi)/.test(language), report, lost)
      })
    },
  }
  return {
    sockets: [socketRoute, backupRoute],
    routes: control ? controlRoutes : [],
    // Undefined when no script for a file is waiting.
    takeFileScript: () => scripts.take('file'),
  }
}

const recognise = (isEnglish: boolean, report: (heard: Heard) => void, lost: () => void): Recogniser =>
  isEnglish ? startRecogniser(report, lost) : startWordlessRecogniser(report)
