import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './app/App.tsx'
import { Look } from './app/Look.tsx'
import { mod } from './lib/format.ts'
import { useStore } from './store/useStore.ts'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no root element')

document.documentElement.toggleAttribute('data-mac', mod === '⌘')

// Before the panels ask for theirs, some of which takes the core longer.
useStore
  .getState()
  .init()
  .catch((error: unknown) => console.error('The window could not load its data', error))

createRoot(root).render(
  <StrictMode>
    <Look>
      <App />
    </Look>
  </StrictMode>,
)
