import { createHash, createSign, generateKeyPairSync, randomBytes } from "node:crypto";

export interface Certificate {
  key: string;
  cert: string;
  /** What Chromium's `--ignore-certificate-errors-spki-list` takes to accept this certificate. */
  spki: string;
}

/** A certificate for tests, valid for two days and trusted by nobody who isn't told to. */
export function selfSignedCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "prime256v1" });
  const spki = publicKey.export({ type: "spki", format: "der" });
  const algorithm = sequence(der(0x06, bytes("2a8648ce3d040302"))); // ecdsa-with-SHA256
  const name = sequence(
    der(0x31, sequence(der(0x06, bytes("550403")), der(0x0c, Buffer.from("sample world")))),
  );
  const day = 86_400_000;
  const content = sequence(
    der(0xa0, der(0x02, bytes("02"))), // X.509 version 3
    der(0x02, Buffer.concat([bytes("01"), randomBytes(8)])),
    algorithm,
    name,
    sequence(utcTime(Date.now() - day), utcTime(Date.now() + day)),
    name,
    spki,
  );
  const signature = createSign("sha256").update(content).sign(privateKey);
  const body = sequence(content, algorithm, der(0x03, Buffer.concat([bytes("00"), signature])));
  const lines = body.toString("base64").match(/.{1,64}/g)!;
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${lines.join("\n")}\n-----END CERTIFICATE-----\n`,
    spki: createHash("sha256").update(spki).digest("base64"),
  };
}

const bytes = (hex: string) => Buffer.from(hex, "hex");

/** One element of the certificate's binary form: its type, its length, its content. */
function der(tag: number, content: Buffer): Buffer {
  const length = content.length;
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => der(0x30, Buffer.concat(parts));

const utcTime = (time: number) =>
  der(0x17, Buffer.from(`${new Date(time).toISOString().replace(/\D/g, "").slice(2, 14)}Z`));
