import type { onboardLang as English } from '../en/onboard-lang.ts'

export const onboardLang: typeof English = {}
