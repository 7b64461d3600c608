// The calls of the X client libraries that we use. Loading this module fails where they are missing.
// Structures are read at their offsets on 64-bit systems.
import koffi from 'koffi'

// biome-ignore lint/suspicious/noExplicitAny: typed by the C declarations
export type Native = (...args: any[]) => any

/** Takes C declarations by function name. Windows, atoms and times are `ulong`. */
export function bindLibrary<Name extends string>(file: string, declarations: Record<Name, string>) {
  const library = koffi.load(file)
  const bound = Object.entries<string>(declarations).map(([name, declaration]) => [
    name,
    library.func(declaration.replace('(', ` ${name}(`)),
  ])
  return Object.fromEntries(bound) as Record<Name, Native & { async: Native }>
}

const ErrorHandler = koffi.proto('int XErrorHandler(void*, void*)')

export const xlib = bindLibrary('libX11.so.6', {
  XOpenDisplay: 'void*(str)',
  XSetErrorHandler: 'void*(XErrorHandler*)',
  XDefaultRootWindow: 'ulong(void*)',
  XConnectionNumber: 'int(void*)',
  XPending: 'int(void*)',
  XNextEvent: 'int(void*, void*)',
  XGetEventData: 'int(void*, void*)',
  XFreeEventData: 'void(void*, void*)',
  XSendEvent: 'int(void*, ulong, int, long, void*)',
  XSelectInput: 'int(void*, ulong, long)',
  XSync: 'int(void*, int)',
  XFree: 'int(void*)',
  XInternAtom: 'ulong(void*, str, int)',
  XGetAtomName: 'str(void*, ulong)',
  XGetWindowProperty:
    'int(void*, ulong, ulong, long, long, int, ulong, _Out_ ulong*, _Out_ int*, _Out_ ulong*, _Out_ ulong*, _Out_ void**)',
  XChangeProperty: 'int(void*, ulong, ulong, ulong, int, int, void*, int)',
  XCreateSimpleWindow: 'ulong(void*, ulong, int, int, uint, uint, uint, ulong, ulong)',
  XChangeWindowAttributes: 'int(void*, ulong, ulong, void*)',
  XDestroyWindow: 'int(void*, ulong)',
  XMapRaised: 'int(void*, ulong)',
  XUnmapWindow: 'int(void*, ulong)',
  XWithdrawWindow: 'int(void*, ulong, int)',
  XReparentWindow: 'int(void*, ulong, ulong, int, int)',
  XMoveResizeWindow: 'int(void*, ulong, int, int, uint, uint)',
  XQueryTree: 'int(void*, ulong, _Out_ ulong*, _Out_ ulong*, _Out_ void**, _Out_ uint*)',
  XQueryPointer:
    'int(void*, ulong, _Out_ ulong*, _Out_ ulong*, _Out_ int*, _Out_ int*, _Out_ int*, _Out_ int*, _Out_ uint*)',
  XGetWindowAttributes: 'int(void*, ulong, void*)',
  XGetImage: 'void*(void*, ulong, int, int, uint, uint, ulong, int)',
  XDestroyImage: 'int(void*)',
  XCreatePixmap: 'ulong(void*, ulong, uint, uint, uint)',
  XFreePixmap: 'int(void*, ulong)',
  XGetSelectionOwner: 'ulong(void*, ulong)',
  XSetSelectionOwner: 'int(void*, ulong, ulong, ulong)',
  XConvertSelection: 'int(void*, ulong, ulong, ulong, ulong, ulong)',
  XkbKeycodeToKeysym: 'ulong(void*, uchar, int, int)',
  XKeysymToString: 'str(ulong)',
  XKeysymToKeycode: 'uchar(void*, ulong)',
  XGrabKey: 'int(void*, int, uint, ulong, int, int, int)',
  XUngrabKey: 'int(void*, int, uint, ulong)',
  XGrabButton: 'int(void*, uint, uint, ulong, int, uint, int, int, ulong, ulong)',
  XUngrabButton: 'int(void*, uint, uint, ulong)',
})

export const libc = bindLibrary('libc.so.6', { poll: 'int(void*, ulong, int)', eventfd: 'int(uint, int)' })

// by default any request about a window that has just closed ends the process
xlib.XSetErrorHandler(koffi.register(() => 0, koffi.pointer(ErrorHandler)))

export function copyOut(pointer: unknown, length: number): Buffer {
  return length > 0 ? Buffer.from(new Uint8Array(koffi.view(pointer, length))) : Buffer.alloc(0)
}

/** Xlib holds 32-bit items as longs, and most members of its structures take as much room. */
export function packLongs(values: readonly number[]): Buffer {
  return Buffer.from(BigInt64Array.from(values, BigInt).buffer)
}

export function unpackLongs(bytes: Buffer): number[] {
  return Array.from({ length: bytes.length / 8 }, (_, index) => bytes.readUInt32LE(index * 8))
}
