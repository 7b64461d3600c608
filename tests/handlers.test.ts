/*
 * Builds the services on a headless desktop with a temporary profile, lets the subsystems register
 * their handlers, and compares these with the channels that the bridge's namespaces declare. A
 * channel that a page can ask on but nobody answers ends up in the list that must stay empty.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { channelOf, isMember, type Members } from '../bridge/contract.ts'
import { namespaces } from '../bridge/namespaces.ts'
import { localServiceHosts } from '../common/local-service-hosts.ts'
import { createHandle } from '../main/basics/requests.ts'
import { createServices } from '../main/shell/services.ts'
import { Desktop } from '../platform/desktop.ts'
import { systemFolders } from '../platform/folders.ts'

/**
 * Walks nested groups by calling itself with the group's name joined on by a colon: an entry in
 * group a of namespace n is looked up under n:a. Listeners and signals are left out, as no handler
 * is expected for them.
 */
function channels(namespace: string, members: Members): string[] {
  return Object.entries(members).flatMap(([name, entry]) => {
    if (!isMember(entry)) return channels(`${namespace}:${name}`, entry)
    return entry.kind === 'listener' || entry.kind === 'signal' ? [] : [channelOf(namespace, name, entry)]
  })
}

test('everything a page can ask for is answered', async () => {
  const profile = mkdtempSync(`${tmpdir()}/tavrine-`)
  const desktop = new Desktop({
    title: '',
    program: '',
    profileFolder: profile,
    crashFolder: profile,
    origin: 'http://tavrine.localhost',
    pageFolder: '',
    headless: true,
    background: '',
    isDark: true,
  })
  const { subsystems } = await createServices(
    systemFolders('Tavrine', profile),
    { hosts: localServiceHosts(1), backendId: 'local', shareKeys: () => {} },
    desktop,
    [],
  )
  for (const subsystem of subsystems) subsystem.registerHandlers?.(createHandle(desktop.messages))
  const missing = Object.entries(namespaces)
    .flatMap(([name, members]) => channels(name, members))
    .filter(channel => !desktop.messages.hasHandler(channel))
  expect(missing).toEqual([])
})
