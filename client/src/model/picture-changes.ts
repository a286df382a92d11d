/** What a person has changed in the picture alone. Files and prints have the model as its source makes it. */
export interface PictureChanges {
  /** The names of parts that are hidden. */
  readonly hiddenParts: readonly string[];
  readonly hasMovedJoints: boolean;
  readonly isCut: boolean;
}

export const noChanges: PictureChanges = { hiddenParts: [], hasMovedJoints: false, isCut: false };

/** Says what a file or a print has otherwise than the picture. Who changed that may think otherwise, and learns the way. */
export function tellChanges(whole: 'It' | 'The print', changes: PictureChanges): string {
  const { hiddenParts, hasMovedJoints, isCut } = changes;
  const told: string[] = [];
  if (hiddenParts.length > 0) {
    const [only] = hiddenParts;
    const parts =
      hiddenParts.length === 1
        ? `“${only}”, which is hidden`
        : `${hiddenParts.length} parts that are hidden`;
    told.push(
      `${whole} also has ${parts}. To leave parts out, give the model a parameter for that.`,
    );
  }
  if (hasMovedJoints) {
    told.push(`${whole} has all joints where the model puts them, and not as you moved them.`);
  }
  // Half a model in the picture looks like the way to print one that is too large.
  if (isCut) {
    told.push(
      'The cut is only in the picture. To divide the model, cut it in its code. For an STL file, “Guide” in the menu “⋯” shows how.',
    );
  }
  return told.join(' ');
}
