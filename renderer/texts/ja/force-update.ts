import type { forceUpdate as English } from '../en/force-update.ts'

export const forceUpdate: typeof English = {}
