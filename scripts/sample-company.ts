/*
 * Takes an email and an optional role from the command line and works straight on the accounts
 * folder of the local services. Both arguments are checked before any data is touched, and each
 * refusal sets exit code 1.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { companyRoles } from '../common/company/roles.ts'
import { PRODUCT_NAME } from '../common/product.ts'
import { Accounts } from '../local-services/accounts/accounts.ts'
import { joinSampleCompany } from '../local-services/company/join.ts'
import { systemFolders } from '../platform/folders.ts'

// Puts an account of the local services into their sample company, or changes its role there.

const [email, wishedRole = 'member'] = process.argv.slice(2)
const role = companyRoles.find(each => each === wishedRole)
/**
 * Its existence is tested before Accounts is built, so no accounts are opened over a missing
 * folder.
 */
const folder = join(systemFolders(PRODUCT_NAME, process.env.PELLWYN_USERDATA_DIR).userData, 'local-services')

if (!email || !role) {
  console.error(`Usage: npm run sample-company -- EMAIL [${companyRoles.join('|')}]`)
  process.exitCode = 1
} else if (existsSync(folder) && joinSampleCompany(new Accounts(folder), email, role)) {
  console.log(`${email} is in the sample company as ${role}. Return to ${PRODUCT_NAME} to see it.`)
} else {
  console.error(`The local services have no account for ${email}. Create it in ${PRODUCT_NAME} first.`)
  process.exitCode = 1
}
