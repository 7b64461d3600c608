/*
 * Checks which sidebar entries appear and which are active by calling the function directly, with
 * nothing rendered. Each case overrides a few fields of one base state.
 */
import { expect, test } from 'vitest'
import { type SidebarState, sidebarEntries } from './entries.ts'

const state: SidebarState = {
  view: 'home',
  companyReturnView: 'company',
  isCompanyMember: false,
  isOverseer: false,
  hasDictation: false,
  researchDrawerOpen: false,
}
/**
 * The ids keep the order of the sidebar, so toEqual checks the order too.
 */
const ids = (change: Partial<SidebarState>) => sidebarEntries({ ...state, ...change }).map(entry => entry.id)
const active = (change: Partial<SidebarState>) =>
  sidebarEntries({ ...state, ...change })
    .filter(entry => entry.active)
    .map(entry => entry.id)

test('everybody sees eight entries; company and dictation add theirs', () => {
  const own = ['meetings', 'chat', 'vault', 'notes', 'projects', 'research', 'import-meeting', 'add-shared']
  expect(ids({})).toEqual(own)
  const member = { isCompanyMember: true, hasDictation: true }
  // company and employees follow chat, and dictation follows notes; slice(4) is the unchanged
  // rest, from projects on.
  expect(ids(member)).toEqual([
    'meetings',
    'chat',
    'company',
    'employees',
    'vault',
    'notes',
    'dictation',
    ...own.slice(4),
  ])
  expect(ids({ ...member, isOverseer: true })[0]).toBe('admin-home')
})

test('a company meeting belongs to the entry it was opened from', () => {
  const overseer = { view: 'company-meeting', isCompanyMember: true, isOverseer: true } as const
  // A list of exactly one id also proves that no second entry is active.
  expect(active({ ...overseer, companyReturnView: 'company-agentic' })).toEqual(['research'])
  expect(active({ ...overseer, companyReturnView: 'home' })).toEqual(['meetings'])
  expect(active({ ...overseer, companyReturnView: 'company-admin' })).toEqual(['admin-home'])
})
