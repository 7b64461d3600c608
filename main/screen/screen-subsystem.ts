/*
 * Answers what a page asks for screen capture, for the video file and for the system's sound. One
 * ScreenSources and one VideoFile serve all these requests, so a capture that is prepared and a
 * video that is open are shared state. The page calls startTemp first, then sends its chunks, then
 * asks for finalize or cancel.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { PRODUCT_NAME } from '../../common/product.ts'
import { CAPTURE_TITLE } from '../../platform/browser/capture-title.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { openScreenRecordingSettings } from '../../platform/outside.ts'
import { openScreenCapturer } from '../../platform/screen-capture/screen-capturer.ts'
import type { AppWindow } from '../../platform/window.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { ActiveRecording } from '../library/recording/active-recording.ts'
import type { RecordingTemp } from '../library/recording/recording-temp.ts'
import { mainText } from '../texts/main-text.ts'
import { ScreenSources } from './screen-sources.ts'
import { VideoFile } from './video-file.ts'

/** The browser collects changes of a title before it passes them on to the system. */
const TITLE_DELAY_MS = 300

interface ScreenDeps {
  desktop: Desktop
  mainWindow: () => AppWindow | null
  temp: RecordingTemp
  active: ActiveRecording
}

export function createScreenSubsystem({ desktop, mainWindow, temp, active }: ScreenDeps): Subsystem {
  const video = new VideoFile(temp, active)
  const sources = new ScreenSources({
    desktop,
    openCapturer: () => openScreenCapturer(desktop, () => mainText('dialog.anyWindow')),
    // Without a main window this gives undefined, and no display is preferred for its sake.
    mainWindowBounds: async () => mainWindow()?.bounds(),
  })
  // A lost page and quitting both end here. Once the video is closed, a further call finds none
  // open and gets null.
  const stop = () => {
    sources.release()
    return video.finalize()
  }
  return {
    registerHandlers: handle => {
      handle('screen', {
        listSources: () => sources.listSources(),
        prepareCapture: wanted => sources.prepareCapture(wanted),
        releaseCapture: () => sources.release(),
        openPermissions: openScreenRecordingSettings,
      })
      handle('video', {
        startTemp: meetingId => video.startTemp(meetingId),
        // Nothing waits for the disk here: write errors are logged, and chunks that come while no
        // video is open are counted and dropped.
        sendChunk: bytes => video.writeChunk(bytes),
        finalize: () => video.finalize(),
        // Closes the video just as finalize does and only withholds the path: the file stays on
        // disk.
        cancel: async () => void (await video.finalize()),
      })
      // the system's sound comes only with a picture, which the page drops: our own window will do for that
      handle('loopback', {
        // Resolves once the new title has had time to reach the system; a search for the window by
        // that title would fail before.
        enable: async () => {
          await mainWindow()?.setTitle(`${PRODUCT_NAME} ${CAPTURE_TITLE}`)
          await sleep(TITLE_DELAY_MS)
        },
        disable: () => mainWindow()?.setTitle(PRODUCT_NAME),
      })
    },
    pageLost: stop,
    quit: stop,
  }
}
