import { account } from './account.ts'
import { analytics } from './analytics.ts'
import { auth } from './auth.ts'
import { audio, audioDevice, audioTemp, camera, loopback, screen, systemAudio, video } from './capture.ts'
import { chat } from './chat.ts'
import { chats } from './chats.ts'
import { company } from './company.ts'
import { diarize } from './diarize.ts'
import { dictation } from './dictation.ts'
import { e2ee } from './e2ee.ts'
import { debug, error, log } from './failures.ts'
import { files } from './files.ts'
import { importFile } from './import.ts'
import { live } from './live.ts'
import { memory } from './memory.ts'
import { minutes } from './minutes.ts'
import { notes } from './notes.ts'
import { obsidian } from './obsidian.ts'
import { research } from './research.ts'
import { settings } from './settings.ts'
import { share } from './share.ts'
import { stt } from './stt.ts'
import { summary } from './summary.ts'
import { support } from './support.ts'
import { sync } from './sync.ts'
import { trash } from './trash.ts'
import { updater } from './updater.ts'
import { vault } from './vault.ts'
import { voiceprint } from './voiceprint.ts'
import { windowEvents } from './window.ts'

/** Every namespace of the page's object `pellwyn`, in the object's order. */
export const namespaces = {
  loopback,
  settings,
  stt,
  audio,
  live,
  files,
  import: importFile,
  summary,
  analytics,
  chat,
  notes,
  minutes,
  share,
  company,
  auth,
  support,
  account,
  e2ee,
  diarize,
  voiceprint,
  sync,
  trash,
  updater,
  error,
  obsidian,
  vault,
  memory,
  research,
  chats,
  screen,
  camera,
  video,
  audioTemp,
  audioDevice,
  systemAudio,
  debug,
  log,
  dictation,
  window: windowEvents,
}
