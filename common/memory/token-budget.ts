/** The estimate by which every prompt and excerpt is budgeted. */

function isCjkCode(unit: number): boolean {
  // Besides kana and ideographs, Hangul syllables and full-width forms are counted here.
  return (
    (unit >= 0x3000 && unit <= 0x30ff) ||
    (unit >= 0x3400 && unit <= 0x4dbf) ||
    (unit >= 0x4e00 && unit <= 0x9fff) ||
    (unit >= 0xac00 && unit <= 0xd7af) ||
    (unit >= 0xf900 && unit <= 0xfaff) ||
    (unit >= 0xff00 && unit <= 0xffef)
  )
}

export function estimateTokens(text: string | null | undefined): number {
  if (!text) return 0
  let latin = 0
  let cjk = 0
  let other = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit < 0x250) latin++
    else if (isCjkCode(unit)) cjk++
    else {
      other++
      // A surrogate pair is one character, so its second half is skipped.
      if (unit >= 0xd800 && unit <= 0xdbff) index++
    }
  }
  // Eight Latin and two CJK characters give 2 + 2.2, rounded up to 5.
  return Math.ceil(latin / 4 + cjk * 1.1 + other / 2)
}

export function cjkRatio(text: string): number {
  let counted = 0
  let cjk = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    // Blanks and line feeds count on neither side, so indentation doesn't lower the share.
    if (unit === 0x20 || unit === 0x0a) continue
    counted++
    if (isCjkCode(unit)) cjk++
  }
  return counted === 0 ? 0 : cjk / counted
}

/** The longest beginning that fits, ending with a whole line where that costs little. */
export function trimToTokens(text: string, budget: number): string {
  if (budget <= 0) return ''
  if (estimateTokens(text) <= budget) return text
  let fits = 0
  let most = text.length
  while (fits < most) {
    // Rounded up, or the search would never end: with 4 and 5 left, rounding down gives 4 again
    // and "fits" stands still.
    const middle = Math.ceil((fits + most) / 2)
    if (estimateTokens(text.slice(0, middle)) <= budget) fits = middle
    else most = middle - 1
  }
  const prefix = text.slice(0, fits)
  const lineEnd = prefix.lastIndexOf('\n')
  // With 100 characters that fit, a line end at 70 is used, but one at 40 would lose too much, and
  // the line is cut instead.
  return lineEnd > 0.6 * fits ? prefix.slice(0, lineEnd) : prefix
}
