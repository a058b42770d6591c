import { type Ref, ref } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'

/** The home folder, used to shorten paths; empty until known. */
export function useHomeFolder(): Readonly<Ref<string>> {
  const home = ref('')
  getActivePlatformAdapter()
    .paths.homeDir()
    .then(
      path => (home.value = path),
      () => {},
    )
  return home
}
