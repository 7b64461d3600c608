import type { banners as English } from '../en/banners.ts'

export const banners: typeof English = {}
