import { version } from '../package.json'

/** One version for host, page and backend. */
export const APP_VERSION: string = version
