/*
 * Finishes an interrupted update of the project folder, found from this script's own location.
 */
import { join } from 'node:path'
import { finishInstall } from '../platform/updates/finish-install.ts'

finishInstall(join(import.meta.dirname, '..'))
