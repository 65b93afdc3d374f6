import { readdirSync } from "node:fs";

/** One frame, and what the judge is to make of it. */
export interface Sample {
  readonly name: string;
  /** A whole frame without FCS, every checksum in it right. */
  readonly frame: Uint8Array;
  /** The keys of the layers above the ones that carry the protocol (eth, vlan, ip, udp, tcp). */
  readonly layers: readonly string[];
  /** Why tshark cannot judge this frame. */
  readonly unjudged?: string;
  /**
   * Where tshark differs and we are right, or show less, with the reason: by a field's path
   * ("/tftp/mode"; "/tftp" for the layer itself), or by the name of a layer that only tshark has.
   */
  readonly except?: Readonly<Record<string, string>>;
}

/** The sample frames of a family of protocols. */
export interface FamilySamples {
  /** Layer keys that tshark calls otherwise. */
  readonly protos?: Readonly<Record<string, string>>;
  /** What tshark must be told, as its `-d` takes it: "udp.port==5555,xcp". */
  readonly decodeAs?: readonly string[];
  /** Preferences, as its `-o` takes them. */
  readonly prefs?: readonly string[];
  readonly samples: readonly Sample[];
}

const FOLDER = new URL("./samples/", import.meta.url);

/** The families that have sample frames. */
export const FAMILIES: readonly string[] = readdirSync(FOLDER)
  .filter((file) => file.endsWith(".ts"))
  .map((file) => file.slice(0, -".ts".length));

export async function samplesOf(family: string): Promise<FamilySamples> {
  const module: { readonly samples: FamilySamples } = await import(
    /* @vite-ignore */ new URL(`${family}.ts`, FOLDER).href
  );
  return module.samples;
}

/** Every sample of every family. */
export async function allSamples(): Promise<Sample[]> {
  const families = await Promise.all(FAMILIES.map(samplesOf));
  return families.flatMap(({ samples }) => samples);
}
