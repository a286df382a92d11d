import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';

export interface PictureProps {
  readonly project: Project;
  readonly path: string;
}

/** Pictures that the page can show. An SVG is a text as well, and opens as one. */
export function isPicture(path: string): boolean {
  return /\.(?:png|jpe?g|webp|gif|bmp|avif)$/i.test(path);
}

/** A picture of the project, such as one that a model has saved. Follows its file. */
export function Picture({ project, path }: PictureProps) {
  const address = useSignal<string | undefined>(undefined);
  const problem = useSignal('');
  useEffect(() => {
    let hasEnded = false;
    const show = (picture: Blob | undefined, reason = '') => {
      if (address.value !== undefined) URL.revokeObjectURL(address.value);
      address.value = picture && URL.createObjectURL(picture);
      problem.value = reason;
    };
    const unfollow = project.follow(path, async () => {
      try {
        const bytes = await (await project.files).readFile(path);
        if (!hasEnded) show(new Blob([bytes as Uint8Array<ArrayBuffer>]));
      } catch (error) {
        if (!hasEnded) show(undefined, reasonOf(error));
      }
    });
    return () => {
      hasEnded = true;
      unfollow();
      show(undefined);
    };
  }, [project, path, address, problem]);
  if (problem.value) return <p class="hint">{problem.value}</p>;
  if (address.value === undefined) return null;
  return (
    <div class="picture">
      <img
        src={address.value}
        alt={path}
        onError={() => (problem.value = 'This picture is damaged or not complete yet.')}
      />
    </div>
  );
}
