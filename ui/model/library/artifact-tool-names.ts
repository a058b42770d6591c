const NAMES = ['artifact_open', 'artifact_screenshot']
/** Whether a tool works on the page of an artifact. */
export const isArtifactClientTool = (name: string): boolean => NAMES.includes(name)

/** Whether the URL belongs to an artifact, whose id is the host. */
export function isArtifactUrlFor(url: string, host: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, host: found } = new URL(url)
  return protocol === 'orvo-artifact:' && found === host.toLowerCase()
}
