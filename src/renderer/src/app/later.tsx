import { useEffect, useState, type ComponentType } from 'react'
import { useStore } from '../store/useStore.ts'
import { firstPicture } from './firstPicture.ts'
import { markSoftwareDrawing } from './softwareDrawing.ts'

type Views = typeof import('./laterViews.ts')

let views: Views | undefined

/** Waits until the window has drawn what it starts with, whether its data came or not. */
const loading = useStore
  .getState()
  .init()
  // The application tells of it.
  .catch(() => undefined)
  .then(() => firstPicture)
  .then(() => new Promise((resolve) => requestIdleCallback(resolve, { timeout: 500 })))
  .then(() => import('./laterViews.ts'))
  .then((loaded) => {
    // All dialogs are among them.
    markSoftwareDrawing()
    views = loaded
    return loaded
  })
loading.catch((error: unknown) => console.error('Most views could not be loaded', error))

/**
 * A view that the window opens without; `Meanwhile` keeps its place.
 * Unlike with `lazy`, nothing flickers when it is first shown after its code has come.
 */
export function later<Props extends object>(
  choose: (views: Views) => ComponentType<Props>,
  Meanwhile?: ComponentType,
): ComponentType<Props> {
  return function Later(props) {
    const [loaded, setLoaded] = useState(views)
    useEffect(() => {
      loading.then(setLoaded, (error: unknown) =>
        // Thrown while drawing, it reaches the boundary around the view.
        setLoaded(() => {
          throw error
        }),
      )
    }, [])
    if (!loaded) return Meanwhile ? <Meanwhile /> : null
    const View = choose(loaded)
    return <View {...props} />
  }
}
