/**
 * Loads the parts of the page that are needed later. A part that is first needed while the network is gone would be missing until
 * the page is reloaded, because browsers don't request a module again that they couldn't load.
 */
export async function loadParts(): Promise<void> {
  const response = await fetch('/parts.json')
  for (const name of (await response.json()) as string[]) {
    const link = document.createElement('link')
    const isLoaded = new Promise<boolean>(tell => {
      link.onload = () => tell(true)
      link.onerror = () => tell(false)
    })
    Object.assign(link, { rel: 'modulepreload', href: `/${name}` })
    document.head.append(link)
    // The network is gone. Each further part would fail as well, and then be missing.
    if (!(await isLoaded)) return
  }
}
