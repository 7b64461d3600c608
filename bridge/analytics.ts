/*
 * Reports usage events from a page that waits for no answer.
 */
import { ask } from './contract.ts'

export const analytics = {
  track: ask<[event: string, properties?: Record<string, unknown>, once?: string]>(),
  signInScreenShown: ask('install:signInScreenShown'),
}
