import { build } from 'vite'
import { bridge, pages } from '../vite.config.ts'

const quiet = { logLevel: 'warn', configFile: false } as const
await build({ ...pages, ...quiet })
await build({ ...bridge, ...quiet })
