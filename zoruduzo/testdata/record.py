#!/usr/bin/env python3
"""Makes the recorded files again, which the tests of the audio formats read.

    zoruduzo/testdata/record.py [names...]    all of them, or those named

Each is a few KB: a command of ffmpeg or sox writes $out, mostly from one of the sounds
below, which have 8000 frames a second and 24 bits. Beside it lie the samples that ffmpeg reads from it:
- of a format without loss only their hash, in samples.txt, since ours must be the same;
- of one with loss, where ours may differ in the last bits, the samples: NAME.f32.
"""

import os
import pathlib
import subprocess
import sys
import tempfile

HERE = pathlib.Path(__file__).resolve().parent

SOUNDS = {
    # Stereo, 0.05 s.
    "tone": "-c 2 $out synth 0.05 sine 300-3000 sine 500 synth 0.05 pinknoise mix gain -6",
    # Stereo, 0.3 s, with two sudden beginnings.
    "attacks": "-c 2 $out synth 0.1 sine 300-3000 sine 500 synth 0.1 pinknoise mix gain -9 pad 0.05 repeat 1",
    # Six channels, all different, 0.02 s.
    "surround": "-c 6 $out synth 0.02 sine 200-3000 sine 300 sine 400 sine 500 sine 600 sine 700 gain -6",
}

EXACT = {
    "u8.wav": "$ffmpeg -i $tone -c:a pcm_u8 $out",
    "s16.wav": "$ffmpeg -i $tone -c:a pcm_s16le $out",
    "s24.wav": "$ffmpeg -i $tone -c:a pcm_s24le $out",
    "s32.wav": "$ffmpeg -i $tone -c:a pcm_s32le $out",
    "f32.wav": "$ffmpeg -i $tone -c:a pcm_f32le $out",
    "f64.wav": "$ffmpeg -i $tone -c:a pcm_f64le $out",
    "alaw.wav": "$ffmpeg -i $tone -c:a pcm_alaw $out",
    "mulaw.wav": "$ffmpeg -i $tone -c:a pcm_mulaw $out",
    "surround.wav": "$ffmpeg -i $surround -c:a pcm_s16le $out",
    "rf64.wav": "$ffmpeg -i $tone -c:a pcm_s16le -rf64 always $out",
    "s16.flac": "$ffmpeg -i $tone -c:a flac -sample_fmt s16 -frame_size 64 -metadata_header_padding 0 $out",
    "s24.flac": "$ffmpeg -i $tone -c:a flac -frame_size 96 -compression_level 12 -metadata_header_padding 0 $out",
    "surround.flac": "$ffmpeg -i $surround -c:a flac -sample_fmt s16 -frame_size 50 -metadata_header_padding 0 $out",
    "s24.aiff": "$ffmpeg -i $tone -c:a pcm_s24be $out",
    "sowt.aiff": "$ffmpeg -i $tone -c:a pcm_s16le $out",
    "f64.aiff": "$ffmpeg -i $tone -c:a pcm_f64be $out",
    "alaw.aiff": "$ffmpeg -i $tone -c:a pcm_alaw $out",
    "s8.aiff": "sox $tone -b 8 $out",
    "s16.au": "$ffmpeg -i $tone -c:a pcm_s16be $out",
    "f32.au": "$ffmpeg -i $tone -c:a pcm_f32be $out",
    "mulaw.au": "$ffmpeg -i $tone -c:a pcm_mulaw $out",
    "s24.caf": "$ffmpeg -i $tone -c:a pcm_s24be $out",
    "s32le.caf": "$ffmpeg -i $tone -c:a pcm_s32le $out",
    "f32.caf": "$ffmpeg -i $tone -c:a pcm_f32be $out",
    "mulaw.caf": "$ffmpeg -i $tone -c:a pcm_mulaw $out",
    "surround.caf": "$ffmpeg -i $surround -c:a pcm_s16be $out",
    "u8.voc": "sox $tone -b 8 -e unsigned-integer -c 1 $out",
    "s16.voc": "sox $tone -b 16 $out",
    "alaw.voc": "$ffmpeg -i $tone -c:a pcm_alaw $out",
    "s16.m4a": "$ffmpeg -i $tone -c:a alac -sample_fmt s16p $out",
    "s24.m4a": "$ffmpeg -i $tone -c:a alac -sample_fmt s32p $out",
    "surround.m4a": "$ffmpeg -i $surround -c:a alac -sample_fmt s16p $out",
    "s16.wv": "$ffmpeg -i $tone -c:a wavpack -sample_fmt s16p -frame_size 128 $out",
    "s32.wv": "$ffmpeg -i $tone -c:a wavpack -af volume=0.7 -sample_fmt s32p -compression_level 3 $out",
    "surround.wv": "$ffmpeg -i $surround -c:a wavpack -sample_fmt s16p -frame_size 128 $out",
    "u8.mka": "$ffmpeg -i $tone -c:a pcm_u8 $out",
    "s24be.mka": "$ffmpeg -i $tone -c:a pcm_s24be $out",
    "f64.mka": "$ffmpeg -i $tone -c:a pcm_f64le $out",
    "live.mka": "$ffmpeg -i $tone -c:a pcm_s16le -f matroska -live 1 -cluster_time_limit 10 $out",
    "flac.mka": "$ffmpeg -i $surround -c:a flac -sample_fmt s16 -frame_size 50 $out",
}

NEAR = {
    "joint.mp3": "$ffmpeg -i $attacks -c:a libmp3lame -q:a 4 -id3v2_version 0 $out",
    "mono.mp3": "$ffmpeg -i $attacks -t 0.1 -ac 1 -ar 32000 -c:a libmp3lame -b:a 64k -id3v2_version 0 $out",
    "stereo.mp2": "$ffmpeg -i $attacks -t 0.1 -ar 16000 -c:a mp2 -b:a 64k $out",
    "stereo.m4a": "$ffmpeg -i $attacks -t 0.256 -c:a aac -aac_pns 0 -b:a 48k $out",
    "surround.aac": "$ffmpeg -i $surround -c:a aac -aac_pns 0 $out",
    "he.aac": "$ffmpeg -i $attacks -t 0.25 -c:a aac -aac_pns 0 -b:a 32k $core && $heaac $core $out",
    "stereo.ogg": "$ffmpeg -i $attacks -t 0.08 -ar 32000 -c:a libvorbis -q:a 0 -page_duration 5000 $out",
    "surround.ogg": "$ffmpeg -i $surround -c:a libvorbis -q:a 0 -page_duration 5000 $out",
    "celt.opus": "$ffmpeg -i $tone -t 0.03 -ar 48000 -c:a libopus -application lowdelay -frame_duration 5 -b:a 64k $out",
    "silk.opus": "$ffmpeg -i $tone -ac 1 -ar 48000 -c:a libopus -application voip -b:a 10k $out",
    "stereo.wma": "$ffmpeg -i $attacks -c:a wmav2 -b:a 32k -packet_size 400 $out",
    "mono.wma": "$ffmpeg -i $attacks -t 0.2 -ac 1 -ar 22050 -c:a wmav1 -b:a 32k -packet_size 1000 $out",
    "hybrid.opus": "$ffmpeg -i $tone -ac 1 -ar 48000 -c:a libopus -application voip -frame_duration 10 -b:a 32k $out",
    "vorbis.webm": "$ffmpeg -i $attacks -t 0.08 -ar 32000 -c:a libvorbis -q:a 0 $out",
    "opus.webm": "$ffmpeg -i $tone -t 0.03 -ar 48000 -c:a libopus -application lowdelay -frame_duration 5 -b:a 64k $out",
}

# Where the usual decoder is not the one that a format's samples should be compared with.
DECODERS = {".opus": "-request_sample_fmt flt -c:a libopus"}

FFMPEG = "ffmpeg -nostdin -v error -y -bitexact"


def fnv(data):
    """The hash of FNV-1a with 64 bits."""
    h = 0xCBF29CE484222325
    for byte in data:
        h = (h ^ byte) * 0x100000001B3 & 0xFFFFFFFFFFFFFFFF
    return h


def main():
    names = sys.argv[1:] or [*EXACT, *NEAR]
    hashes = {}
    if (HERE / "samples.txt").exists():
        hashes = dict(line.split() for line in (HERE / "samples.txt").read_text().splitlines())

    with tempfile.TemporaryDirectory() as work:
        heaac = HERE.parent.parent / "build/release/bench/heaac"
        env = os.environ | {"ffmpeg": FFMPEG, "heaac": os.environ.get("heaac", str(heaac)), "core": f"{work}/core.aac"}
        for sound, effects in SOUNDS.items():
            env[sound] = env["out"] = f"{work}/{sound}.wav"
            subprocess.run(f"sox -R -n -r 8000 -b 24 {effects}", shell=True, check=True, env=env)
        for name in names:
            env["out"] = str(HERE / name)
            subprocess.run((EXACT | NEAR)[name], shell=True, check=True, env=env)
            decoder = DECODERS.get(pathlib.Path(name).suffix, "")
            samples = subprocess.run(f"{FFMPEG} {decoder} -i $out -f f32le -", shell=True, check=True, env=env,
                                     stdout=subprocess.PIPE).stdout
            if name in EXACT:
                hashes[name] = f"{fnv(samples):016x}"
            else:
                (HERE / f"{name}.f32").write_bytes(samples)
    (HERE / "samples.txt").write_text("".join(f"{n} {hashes[n]}\n" for n in EXACT if n in hashes))


if __name__ == "__main__":
    main()
