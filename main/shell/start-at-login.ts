import { join } from 'node:path'
import { PRODUCT_NAME } from '../../common/product.ts'
import { setLoginItem } from '../../platform/login-item.ts'
import { root } from '../basics/build.ts'

export async function startAtLogin(on: boolean): Promise<void> {
  // a trial profile must not change what the real one starts
  if (process.env.PELLWYN_USERDATA_DIR) return
  const command = [process.execPath, join(root, 'scripts', 'run.mjs'), 'start', '--background']
  await setLoginItem(PRODUCT_NAME, on ? command : null)
}
