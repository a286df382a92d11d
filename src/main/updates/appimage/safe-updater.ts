import type { PreparedInstallation } from '../controller.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { acknowledgeHealthyAppImage } from './health.ts';
import { prepareAppImageInstallation } from './install.ts';
import type { AppImageCandidate } from './install.ts';
import { validateAppImageLocation } from './location.ts';
import { authenticateRunningAppImage } from './running-release.ts';

/** Replaces an image that a person keeps in a folder of their own, once it is known which release it is. */
export class SafeAppImageUpdater {
  readonly image: string;
  readonly #installation: DesktopInstallation;
  #baseline: string | undefined;
  #isAcknowledged = false;

  /** The runtime of AppImages names the image in `APPIMAGE`. */
  constructor(image: string | undefined, installation: DesktopInstallation) {
    this.image = validateAppImageLocation(image ?? '');
    this.#installation = installation;
  }

  /** Takes the signed descriptor of the running release. */
  async authenticate(document: unknown): Promise<string> {
    this.#baseline = await authenticateRunningAppImage({
      installation: this.#installation,
      current: this.image,
      document,
    });
    return this.#baseline;
  }

  /** Keeps a copy of an image that has proven to work. */
  async markHealthy(document: unknown): Promise<void> {
    const expectedCurrent = await this.authenticate(document);
    const { version } = this.#installation;
    await acknowledgeHealthyAppImage({ current: this.image, expectedCurrent, version });
    this.#isAcknowledged = true;
  }

  async prepareInstallation(candidate: AppImageCandidate): Promise<PreparedInstallation> {
    if (this.#baseline === undefined) {
      throw new Error('AppImage running release has not been authenticated');
    }
    return prepareAppImageInstallation({
      current: this.image,
      expectedCurrent: this.#baseline,
      candidate,
      allowUnacknowledged: !this.#isAcknowledged,
    });
  }
}
