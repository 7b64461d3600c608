import type { Locator } from 'playwright-core'

/**
 * Presses as a hand does: it aims once, holds the button for a moment and trembles. A locator's own click waits until
 * the page stands still and aims again, and so hides what moves away under the pointer.
 */
export async function pressByHand(target: Locator): Promise<void> {
  const box = await target.boundingBox()
  if (!box) throw new Error('There is nothing to press.')
  const page = target.page()
  const x = box.x + Math.min(box.width / 2, 60)
  const y = box.y + Math.min(box.height / 2, 12)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.waitForTimeout(40)
  await page.mouse.move(x + 2, y)
  await page.waitForTimeout(40)
  await page.mouse.up()
}
