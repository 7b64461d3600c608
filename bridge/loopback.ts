import { plainRequest } from './contract.ts'

export const loopback = {
  enable: plainRequest<[], unknown>('enable-loopback-audio'),
  disable: plainRequest<[], unknown>('disable-loopback-audio'),
}
