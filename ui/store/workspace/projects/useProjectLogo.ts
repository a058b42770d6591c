import { computed, type ComputedRef } from 'vue'
import { logoTileBackground } from '@/model/workspace/projects/logo-classification.ts'
import { projectMonogramColor } from '@/model/workspace/projects/monogram.ts'
import { useColorScheme } from '../../settings/useColorScheme.ts'
import { lookOfLogo } from './logo-looks.ts'
import { useProjectLogoStore } from './useProjectLogoStore.ts'

export interface ProjectLogo {
  /** URL of the logo. Undefined if the project shows its initials instead. */
  src: ComputedRef<string | undefined>
  /** Whether the image has no transparent margin. */
  isFullBleed: ComputedRef<boolean>
  /** CSS variables with the colours behind the logo, for light and dark mode. */
  tile: ComputedRef<Record<string, string>>
  accent: ComputedRef<string>
}

export function useProjectLogo(projectId: () => string): ProjectLogo {
  const logos = useProjectLogoStore()
  const { resolved: scheme } = useColorScheme()
  const src = computed(() => logos.srcFor(projectId()))
  const look = computed(() => (src.value ? lookOfLogo(src.value) : null))
  return {
    src,
    isFullBleed: computed(() => look.value?.kind === 'fullBleed'),
    tile: computed(() => {
      const background = logos.logoFor(projectId())?.tileBackground ?? 'auto'
      return {
        '--project-logo-tile-light': logoTileBackground(look.value, background, 'light'),
        '--project-logo-tile-dark': logoTileBackground(look.value, background, 'dark'),
      }
    }),
    accent: computed(() => projectMonogramColor(projectId(), scheme.value, look.value)),
  }
}
