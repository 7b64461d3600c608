/** The address under which a page plays or fetches a recording of the library. */
export function localFileAddress(path: string): string {
  const absolute = path.replaceAll('\\', '/').replace(/^(?!\/)/, '/')
  return `/local-file${absolute.split('/').map(encodeURIComponent).join('/')}`
}
