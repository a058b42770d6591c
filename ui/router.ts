import { createRouter, createWebHistory, type Router } from 'vue-router'

/** One route a file of `pages/`; `index.vue` is the main window. */
export function createPageRouter(): Router {
  const pages = import.meta.glob('./pages/*.vue')
  return createRouter({
    history: createWebHistory(),
    routes: Object.entries(pages).map(([file, component]) => ({
      path: file.replace('./pages', '').replace('.vue', '').replace('/index', '/'),
      component,
    })),
  })
}
