import { create } from 'zustand'
import { bridge } from '../bridge/pellwyn.ts'
import type { AppView } from '../store/meeting-store.ts'

/** The signed-in user as a member of a company workspace. */
export interface CompanyMe {
  enterprise: boolean
  org?: { name: string }
  can?: { oversee?: boolean; admin?: boolean }
}

interface CompanyStore {
  me: CompanyMe | null
  notices: { unread: number } | null
  agenticAvailable: boolean | null
  /** Where a company meeting was opened from. */
  returnView: AppView
  loadMe: () => Promise<void>
  loadNotices: () => Promise<void>
  checkAgentic: () => Promise<boolean>
}

type Reply<T> = { ok: true; data: T } | { ok: false }

/** What the frame needs to know of the company. Without one, or without an answer, it shows nothing of it. */
export const useCompanyStore = create<CompanyStore>()((set, get) => ({
  me: null,
  notices: null,
  agenticAvailable: null,
  returnView: 'company',
  loadMe: async () => {
    const result = await ask<CompanyMe>(company => company.me())
    if (result) set({ me: result })
  },
  loadNotices: async () => {
    if (!get().me?.enterprise) return
    const notices = await ask<{ unread: number }>(company => company.notifications())
    if (notices) set({ notices })
  },
  checkAgentic: async () => {
    const available = get().me?.enterprise ? await ask<boolean>(company => company.agenticAvailable()) : false
    set({ agenticAvailable: available === true })
    return available === true
  },
}))

async function ask<T>(
  request: (company: NonNullable<ReturnType<typeof bridge>>['company']) => Promise<unknown>,
): Promise<T | null> {
  const company = bridge()?.company
  if (!company) return null
  const result = (await request(company).catch(() => null)) as Reply<T> | null
  return result?.ok ? result.data : null
}
