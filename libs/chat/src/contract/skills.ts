/** A skill as it was found: instructions for a kind of work, in a folder with a "SKILL.md". */
export interface SkillMetadata {
  readonly name: string;
  readonly description: string;
  /** Where its text is read, such as "file:.agents/skills/gears/SKILL.md". */
  readonly resourceUri: string;
  /** Its folder. Absent when the skill is a text alone. */
  readonly path?: string;
  /** The path of its "SKILL.md". */
  readonly skillPath?: string;
  /** "system", "qiv-store" and "legacy" are given by the application alone. */
  readonly source?: string;
  readonly version?: string;
  readonly whenToUse?: string;
  /** Tells versions of the skill apart: it changes with the text. */
  readonly fingerprint?: string;
  readonly enabled: boolean;
  /** Skills of the same name that this one stands before. */
  readonly shadowedSources?: readonly ShadowedSkill[];
}

export interface ShadowedSkill {
  readonly source: string;
  readonly resourceUri?: string;
  readonly path?: string;
  readonly skillPath?: string;
  readonly fingerprint?: string;
}
