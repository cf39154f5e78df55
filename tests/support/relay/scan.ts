/*
 * Draws a picture in the browser page, reduces it to black and white and reads the QR code in it.
 */
import jsQR from 'jsqr'
import type { Page } from 'playwright-core'

/** What a phone's camera makes of the picture. */
export async function scan(page: Page, picture: string): Promise<string> {
  const { width, height, dark } = await page.evaluate(async (url) => {
    const image = new Image()
    image.src = url
    await image.decode()
    const { width, height } = image
    const canvas = new OffscreenCanvas(width, height).getContext('2d')!
    canvas.drawImage(image, 0, 0)
    const { data } = canvas.getImageData(0, 0, width, height)
    const dark = Array.from({ length: width * height }, (_, pixel) => (data[4 * pixel]! < 128 ? '1' : '0')).join('')
    return { width, height, dark }
  }, picture)
  // Spreads each character over four bytes: bytes 4 to 7 all come from pixel 1, as 4 >> 2 and 7 >>
  // 2 are 1.
  const pixels = Uint8ClampedArray.from({ length: 4 * dark.length }, (_, at) => (dark[at >> 2] === '1' ? 0 : 255))
  return jsQR(pixels, width, height)!.data
}
