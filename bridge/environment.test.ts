/*
 * Checks how start switches and the application's own facts combine into a page's environment.
 */
import { expect, test } from 'vitest'
import { pageEnvironment } from './environment.ts'

const facts = {
  platform: 'linux',
  appVersion: '1',
  profileFolder: '',
  launchId: '1',
  webBase: 'https://built.in',
  dataReceivers: { ownSpeech: 'Soniox', ownModel: 'OpenRouter' },
}

// Switches match by exact case, so `TEST` in the last row stays production; of its two web bases
// the first wins.
test.each([
  [[], 'production', 'https://built.in'],
  [['--tavrine-env=test', '--tavrine-web-base='], 'test', 'https://built.in'],
  [
    ['--tavrine-env=TEST', '--tavrine-web-base=https://a', '--tavrine-web-base=https://b'],
    'production',
    'https://a',
  ],
])('start with %j', (args, tavrineEnv, webBase) => {
  expect(pageEnvironment(args, facts)).toMatchObject({ tavrineEnv, webBase, isEphemeralProfile: false })
})
