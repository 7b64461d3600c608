import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, isRecord } from '../../common/values.ts'

interface Preferences {
  [name: string]: unknown
}

/** What a browser offers people by itself, and our windows must not. */
const OFFERS: Preferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  credentials_enable_passkeys: false,
  profile: { password_manager_leak_detection: false },
  autofill: { enabled: false, profile_enabled: false, credit_card_enabled: false },
  payments: { can_make_payment_enabled: false },
  translate: { enabled: false },
  spellcheck: { use_spelling_service: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  default_search_provider: { context_menu_access_allowed: false },
  policy: { lens_region_search_enabled: false },
}
/** Passwords and whatever else was typed into forms, from when the browser still kept them. */
const KEPT = ['Login Data', 'Login Data For Account', 'Web Data', 'Account Web Data']

/** Turns the browser's own offers off in a profile that no browser is using. */
export function turnOffOffers(profileFolder: string): void {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const preferences = readPreferences(file)
  if (preferences.credentials_enable_service !== false) {
    for (const name of KEPT)
      for (const ending of ['', '-journal']) rmSync(join(folder, name + ending), { force: true })
  }
  const wanted = JSON.stringify(merged(preferences, OFFERS))
  if (wanted === JSON.stringify(preferences)) return
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(file, wanted, { mode: 0o600 })
}

/** The browser begins anew with a file that is missing or damaged, and so do we. */
function readPreferences(file: string): Preferences {
  try {
    const read = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(read) ? (read as Preferences) : {}
  } catch {
    return {}
  }
}

function merged(given: Preferences, over: Preferences): Preferences {
  const result = { ...given }
  for (const [name, value] of Object.entries(over)) {
    const old = result[name]
    result[name] = isRecord(value) ? merged(fieldsOf(old), value) : value
  }
  return result
}
