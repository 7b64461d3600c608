/*
 * Builds the Content-Security-Policy text from the configured hosts, with inline scripts allowed
 * only in development.
 */
import type { ServiceHosts } from '../settings/service-hosts.ts'

/** What pages may load and talk to; everything else is refused by the browser itself. */
export function contentSecurityPolicy(
  hosts: Pick<ServiceHosts, 'webBase' | 'backendUrl' | 'blobStore'>,
  development: boolean,
  extraConnect = '',
  extraMedia = '',
): string {
  // Drops path and query, so a source covers its whole host. A malformed address throws here,
  // before any policy exists.
  const origin = (address: string) => new URL(address).origin
  // Needed twice below: media plays from there and pages fetch from there.
  const blobs = origin(hosts.blobStore)
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    development ? "script-src 'self' 'unsafe-inline'" : "script-src 'self'",
    "img-src 'self' data: blob: pellwyn-file:",
    `media-src 'self' blob: pellwyn-file: ${blobs}${extraMedia ? ` ${extraMedia}` : ''}`,
    "font-src 'self' data:",
    `connect-src 'self' pellwyn-file: ${origin(hosts.webBase)} ${origin(hosts.backendUrl)} ${blobs} ${extraConnect}`,
    "object-src 'none'",
    "base-uri 'self'",
    "frame-ancestors 'none'",
  ].join('; ')
}
