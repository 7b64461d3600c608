import type { SourceList } from '../../bridge/capture.ts'
import type { RecordingMode, ScreenCaptureConfig } from '../../common/screen-capture.ts'

/** The keys of their names under "sourcePicker", in the order shown. */
export const MODE_NAMES = {
  fullscreen: 'fullScreen',
  window: 'window',
  'camera-screen': 'cameraScreen',
  'camera-only': 'cameraOnly',
} as const satisfies Record<RecordingMode, string>

/** The user's choice while the mode offers it; otherwise the screen that this window is on, and no window. */
export function selectedSource(
  mode: RecordingMode,
  list: SourceList | undefined,
  chosen?: string,
): string | undefined {
  if (!list || mode === 'camera-only') return undefined
  if (mode === 'window') return list.windows.find(({ id }) => id === chosen)?.id
  const { screens, preferredDisplayId } = list
  const screen =
    screens.find(({ id }) => id === chosen) ??
    screens.find(({ displayId }) => displayId && displayId === preferredDisplayId) ??
    screens.find(({ isPrimary }) => isPrimary) ??
    screens[0]
  return screen?.id
}

export function captureConfig(
  mode: RecordingMode,
  sourceId: string | undefined,
  includeCamera: boolean,
): ScreenCaptureConfig {
  const cameraEnabled = mode === 'fullscreen' ? includeCamera : mode !== 'window'
  return { mode, ...(sourceId ? { sourceId } : {}), cameraEnabled, quality: '1080p' }
}
