import type { Settings } from '../../common/settings.ts'

/** What the page's first script does at every start, for a choice that was made just now. */
export function showAppearance({ theme, transcriptFontSize }: Settings): void {
  const { dataset, style } = document.documentElement
  dataset.theme = theme
  style.setProperty('--transcript-size', `${transcriptFontSize}px`)
}
