/*
 * Three MQTT packets over TCP: a connect, a publish and a ping.
 */
import { be, fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length counts characters, which equals the bytes only for ASCII text.
 */
const text = (value: string) => join(be(2, value.length), value);

/**
 * The second byte is the length of the rest: the publish has 5 for the topic, 2 for the ID and 5
 * for the text, so 12.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Connect",
      frame: tcp(
        1883,
        join([0x10, 21], text("MQTT"), fromHex("04 82 003c"), text("tap"), text("me")),
      ),
      layers: ["mqtt"],
    },
    {
      name: "Publish with a message ID",
      frame: tcp(1883, join([0x32, 12], text("a/b"), be(2, 10), "hello")),
      layers: ["mqtt"],
    },
    { name: "Ping", frame: tcp(1883, [0xc0, 0]), layers: ["mqtt"] },
  ],
};
