import { useEffect, useState } from 'preact/hooks';
import type { ViewerState } from './state.ts';

/** One of a model's drawings. */
export function Drawing({ state }: { readonly state: ViewerState }) {
  const { picture, content } = state.look.value?.shown.value ?? {};
  const svg = typeof content === 'string' ? content : undefined;
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (svg === undefined) return undefined;
    // As an image, it can't run scripts that a model may have put there.
    const url = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }));
    setAddress(url);
    return () => URL.revokeObjectURL(url);
  }, [svg]);
  return (
    <img
      id="drawing"
      alt={picture ? `Drawing “${picture.title}”` : ''}
      hidden={svg === undefined}
      src={address}
    />
  );
}
