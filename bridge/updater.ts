import { listener, request } from './contract.ts'

export const updater = {
  check: request<[], unknown>(),
  download: request<[], unknown>(),
  openDownloadPage: request<[], unknown>(),
  quitAndInstall: request<[], unknown>(),
  onAvailable: listener<unknown>(),
  onProgress: listener<unknown>(),
  onStatus: listener<unknown>(),
  onDownloaded: listener<unknown>(),
  onError: listener<unknown>(),
}
