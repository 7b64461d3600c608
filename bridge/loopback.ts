import { plainRequest } from './contract.ts'

/** Between the two, a display-media request gets the system's sound without asking the user. For Windows. */
export const loopback = {
  enable: plainRequest('enable-loopback-audio'),
  disable: plainRequest('disable-loopback-audio'),
}
