/** Where each outside service is when the local ones stand in for them: one port, a path for each. */
export function localServiceHosts(port: number) {
  const http = `http://127.0.0.1:${port}`
  const socket = `ws://127.0.0.1:${port}`
  return {
    webBase: http,
    backendUrl: `${http}/backend`,
    backendPublicKey: 'local',
    llmGateway: `${http}/models`,
    sttApi: `${http}/speech`,
    sttLive: `${socket}/speech`,
    sttBackup: `${socket}/speech-backup`,
    blobStore: http,
    blobApi: `${http}/blob-api`,
  }
}

const LOCAL_ORIGIN = /^http:\/\/127\.0\.0\.1:\d+(?![^/])/

/** Their port may change between starts: an address that they gave out earlier, where they answer now. */
export function atCurrentPort(address: string, base: string): string {
  const origin = LOCAL_ORIGIN.exec(base)?.[0]
  return origin ? address.replace(LOCAL_ORIGIN, origin) : address
}
