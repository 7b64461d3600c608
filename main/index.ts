import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { PRODUCT_NAME } from '../common/product.ts'
import { messageOf } from '../common/values.ts'
import { systemFolders } from '../platform/folders.ts'
import { surviveFailedPrints } from '../platform/printing.ts'
import { takeInstanceLock } from '../platform/single-instance.ts'
import { followTimeZone } from '../platform/time-zone.ts'
import { startServiceHosts } from './shell/local-services.ts'
import { openDesktop } from './shell/open-desktop.ts'
import type { Running } from './shell/start.ts'
import { StartError } from './shell/start-error.ts'

surviveFailedPrints()
followTimeZone()
const args = process.argv.slice(2)
const folders = systemFolders(PRODUCT_NAME, process.env.PELLWYN_USERDATA_DIR)
if (args.includes('--background') && !existsSync(folders.userData)) {
  // a login item that outlived its profile
  console.error(`Nothing to start in the background: there is no ${folders.userData}.`)
  process.exit(1)
}
// a second start may knock while the first is still getting ready
const running = Promise.withResolvers<Running>()
const enterProfile = async () => {
  mkdirSync(folders.userData, { recursive: true })
  // also one that was there before: titles and logs are nobody else's business
  chmodSync(folders.userData, 0o700)
  return takeInstanceLock(folders.userData, args, async second => {
    const app = await running.promise
    app.secondStart(second)
  })
}
const isFirst = await enterProfile().catch(error => {
  const reason = /^[A-Z]+: ([^,]+)/.exec(messageOf(error))?.[1] ?? messageOf(error)
  console.error(`${PRODUCT_NAME} can't write to its folder ${folders.userData}: ${reason}.`)
  process.exit(1)
})
if (!isFirst) {
  console.log(
    `${PRODUCT_NAME} is running already, with the keys and hosts that it was started with. To change them, quit it first, also in the tray.`,
  )
  process.exit()
}

try {
  const desktop = await openDesktop(args, folders)
  // the window is on its way; the rest of the program is read meanwhile
  const [outside, { startApp }] = await Promise.all([
    startServiceHosts(folders.userData, args.includes('--control')),
    import('./shell/start.ts'),
  ])
  running.resolve(await startApp(args, folders, desktop, outside))
} catch (error) {
  console.error(error instanceof StartError ? error.message : error)
  process.exit(1)
}
