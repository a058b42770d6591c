/** The parameters that each route needs. */
const PARAMS = { commit: ['thread'], review: ['thread'], pane: ['tab', 'pane'] } as const

/** A pane shown above everything else on a phone. The route is part of the URL, so that it survives a reload. */
export interface MobilePaneRoute {
  id: keyof typeof PARAMS
  params: Readonly<Record<string, string>>
}

export function readMobilePaneRoute(search: string): MobilePaneRoute | null {
  const query = new URLSearchParams(search)
  const id = query.get('mpane') ?? ''
  if (!Object.hasOwn(PARAMS, id)) return null
  const names = PARAMS[id as MobilePaneRoute['id']]
  const params = Object.fromEntries(names.map(name => [name, query.get(`mp_${name}`) ?? '']))
  return Object.values(params).every(Boolean) ? { id: id as MobilePaneRoute['id'], params } : null
}

/** Replaces the pane route in a URL; null removes it. */
export function withMobilePaneRoute(
  { hash, pathname, search }: Pick<Location, 'hash' | 'pathname' | 'search'>,
  route: MobilePaneRoute | null,
): string {
  const others = [...new URLSearchParams(search)].filter(([key]) => key !== 'mpane' && !key.startsWith('mp_'))
  const query = new URLSearchParams(others)
  if (route) query.set('mpane', route.id)
  for (const [name, value] of Object.entries(route?.params ?? {})) query.set(`mp_${name}`, value)
  return `${pathname}${query.size ? `?${query}` : ''}${hash}`
}
