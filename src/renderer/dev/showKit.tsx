/*
 * Renders the component kit inside Look into the root element, or nothing when that is absent.
 */
import './kit.css'
import { createRoot } from 'react-dom/client'
import { Look } from '../src/app/Look.tsx'
import { Kit } from './Kit.tsx'

export function showKit(): void {
  const root = document.getElementById('root')
  if (root)
    createRoot(root).render(
      <Look>
        <Kit />
      </Look>,
    )
}
