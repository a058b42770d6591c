export const PROJECT_BUILD_FOLDER_KINDS = [
  { key: 'cargoTarget', label: 'Cargo target' },
  { key: 'nodeModules', label: 'node_modules' },
  { key: 'next', label: 'Next.js build' },
  { key: 'nuxt', label: 'Nuxt build' },
  { key: 'nitro', label: 'Nitro output' },
  { key: 'turbo', label: 'Turborepo cache' },
  { key: 'parcel', label: 'Parcel cache' },
  { key: 'vite', label: 'Vite cache' },
  { key: 'pythonVenv', label: 'Python virtualenv' },
  { key: 'pythonCache', label: 'Python cache' },
  { key: 'gradle', label: 'Gradle build' },
  { key: 'dist', label: 'dist' },
  { key: 'build', label: 'build' },
] as const
export type ProjectBuildFolderKind = (typeof PROJECT_BUILD_FOLDER_KINDS)[number]['key']
