import { json, type Route, routesOf } from '../router.ts'

/** What a test asks the speech service to do wrong. Refused connections are ordered at "/control/faults". */
export interface SpeechFault {
  /** For the connections that are open now, and no later one. */
  now?: boolean
  /** For the next so many connections; without it, and without `now`, for all that follow. */
  times?: number
  /** An error reply, before the close if both are asked for. */
  error?: { code: number; message: string }
  close?: { code: number; reason?: string }
  /** Takes the sound and says nothing any more. */
  silent?: boolean
  /** Returns only what was said this long ago. */
  behindSec?: number
}

export function speechFaults(applyNow: (fault: SpeechFault) => void): {
  take: () => SpeechFault | undefined
  routes: Route[]
} {
  const waiting: SpeechFault[] = []
  return {
    take: () => {
      const fault = waiting[0]
      if (fault?.times !== undefined && --fault.times <= 0) waiting.shift()
      return fault
    },
    routes: routesOf({
      'POST /control/speech-faults': async request => {
        const fault = (await request.json()) as SpeechFault
        if (fault.now) applyNow(fault)
        else waiting.push(fault)
        return json({})
      },
    }),
  }
}
