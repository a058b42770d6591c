import type { BrowserSession } from './browser/browser-pipe.ts'

interface Cookie {
  name: string
  value: string
  /** Begins with a dot if the cookie also belongs to the subdomains. */
  domain: string
  path: string
  secure: boolean
  /** The cookie has no expiry date, so the browser drops it when it ends. */
  session: boolean
  /** The cookie belongs to an anonymous frame, and nothing names that frame. */
  partitionKeyOpaque?: boolean
}

/** The longest lifetime that browsers accept, in seconds. */
const LIFETIME_S = 400 * 24 * 60 * 60

/**
 * Gives the session cookies of embedded pages an expiry date. Otherwise the person would be signed out of the pages that the next
 * start shows again. A browser that continues where it was left keeps such cookies by itself, but not those of embedded pages.
 * `session`: that of any embedded page. All share their cookies.
 */
export async function keepSessionCookies(session: BrowserSession): Promise<void> {
  const { cookies } = await session.send<{ cookies: Cookie[] }>('Network.getAllCookies')
  const expires = Date.now() / 1000 + LIFETIME_S
  const kept = cookies
    // Set anew, the cookie of an anonymous frame would replace the one by which the person is signed in to the same site.
    .filter(cookie => cookie.session && !cookie.partitionKeyOpaque)
    .map(({ domain, ...cookie }) => ({
      ...cookie,
      expires,
      // With `domain`, the cookie would also be sent to the subdomains.
      ...(domain.startsWith('.')
        ? { domain }
        : { url: `${cookie.secure ? 'https' : 'http'}://${domain}${cookie.path}` }),
    }))
  // Cookies are set one by one, because the browser refuses them all if it refuses one.
  await Promise.allSettled(kept.map(cookie => session.send('Network.setCookie', cookie)))
}
