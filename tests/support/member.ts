/*
 * Starts the application with a signed-up user who holds a company role. The role is given by a
 * script in a process of its own, working on the running application's profile, so the window has
 * to be told to look again.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { CompanyRole } from '../../common/company/roles.ts'
import type { Fault } from '../../local-services/router.ts'
import { type App, launchApp, root } from './launch.ts'
import { signUp } from './seed.ts'

declare const pellwyn: Pellwyn

export async function launchAsMember(role: CompanyRole, env?: Record<string, string>): Promise<App> {
  const app = await launchApp({ env })
  try {
    await signUp(app.page, 'ada@example.com')
    await takeRole(app, role)
  } catch (error) {
    // The caller never receives this application, so nobody else could end it.
    await app.discard()
    throw error
  }
  return app
}

/** By the documented command, after which the user returns to the window. */
export async function takeRole({ page, profile }: App, role: CompanyRole): Promise<void> {
  const command = [join(root, 'scripts', 'sample-company.ts'), 'ada@example.com', role]
  await promisify(execFile)(process.execPath, command, {
    env: { ...process.env, PELLWYN_USERDATA_DIR: profile },
  })
  // The sidebar entry may still be there from an earlier role; only the answer of `me` proves the
  // new one.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByTestId('sidebar-company').waitFor()
  await page.waitForFunction(async role => {
    const me = await pellwyn.company.me()
    return me.enterprise && me.role === role
  }, role)
}

export async function setFault(app: App, fault: Fault | null): Promise<void> {
  // Without a body `control` would send a GET, so taking the fault away names its method.
  await (fault ? app.control('faults', fault) : app.control('faults', undefined, 'DELETE'))
}
