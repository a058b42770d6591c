export interface ArtifactType {
  id: string
  label: string
  pluralLabel: string
  icon: string
  viewer: 'page'
}
export const artifactTypes: readonly ArtifactType[] = [
  { id: 'webPage', label: 'Web page', pluralLabel: 'Web pages', icon: 'i-lucide-file-code', viewer: 'page' },
]
/** The icon for a type of artifact that this version doesn't know. */
export const defaultArtifactIcon = 'i-lucide-circle-help'

export function findArtifactType(id: unknown): ArtifactType | null {
  return artifactTypes.find(type => type.id === id) ?? null
}
export function artifactUrl(id: string): string {
  return `orvo-artifact://${id}/`
}
