"""Measures a codec of ours beside ffmpeg's: the processor time of `transcode` on ten minutes
of sound, and that of `ffmpeg -threads 1` on the same file right after it."""

import os
import pathlib
import shutil
import subprocess
import tempfile

SECONDS, RATE = 600, 44100


class Codecs:
    """Holds the long files while the benchmarks run."""

    def __init__(self, transcode):
        self.transcode = str(transcode)
        self.heaac = str(pathlib.Path(transcode).parent.parent / "bench/heaac")
        self.wmapro = str(pathlib.Path(transcode).parent.parent / "bench/wmapro")
        self.there = bool(shutil.which("ffmpeg") and shutil.which("sox"))
        self.folder = tempfile.TemporaryDirectory()

    def file(self, name):
        return str(pathlib.Path(self.folder.name, name))

    def time(self, *command):
        """The processor seconds of one command; the better of two runs."""
        times = []
        for _ in range(2):
            p = subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE)
            with p.stderr:
                said = p.stderr.read().decode()
            _, status, used = os.wait4(p.pid, 0)
            p.returncode = os.waitstatus_to_exitcode(status)
            if p.returncode:
                raise RuntimeError(f"{' '.join(command)}: {said}")
            times.append(used.ru_utime + used.ru_stime)
        return min(times)

    def measure(self, action, extension, arguments="", options=""):
        """Seconds of ours and of ffmpeg's to "read" or to "write" a file with this extension.
        `arguments` are ffmpeg's for writing it, `options` are transcode's."""
        ffmpeg = ["ffmpeg", "-nostdin", "-v", "error", "-y", "-threads", "1"]
        sound = self.file("speech.wav" if "voip" in arguments else "sound.wav")
        if "voip" in arguments:
            subprocess.run([*ffmpeg, "-f", "lavfi", "-i", "flite=text='The quick brown fox jumps over"
                            f" the lazy dog.',aresample={RATE},aloop=-1:{RATE * SECONDS}",
                            "-t", str(SECONDS), sound], check=True)
        elif not os.path.exists(sound):
            subprocess.run(f"sox -R -n -r {RATE} -c 2 -b 16 {sound} synth {SECONDS} sine 300-9000"
                           f" sine 200 synth {SECONDS} pinknoise mix gain -9", shell=True, check=True)
        theirs, ours = self.file("theirs" + extension), self.file("ours" + extension)
        writing = self.time(*ffmpeg, "-i", sound, *arguments.split(), "-threads", "1", theirs)
        if extension == ".he.aac":  # ffmpeg has only written the core
            core = self.file("core.aac")
            os.rename(theirs, core)
            subprocess.run([self.heaac, core, theirs], check=True)
        if extension == ".pro.wma":  # which ffmpeg does not write
            subprocess.run([self.wmapro, theirs], check=True)
        if action == "write":
            return self.time(self.transcode, *options.split(), sound, ours), writing
        # Of the two decoders for Opus, ffmpeg takes the slower one unless it is told.
        decoder = ["-c:a", "libopus"] if extension == ".opus" else []
        return (self.time(self.transcode, *options.split(), theirs),
                self.time(*ffmpeg, *decoder, "-i", theirs, "-f", "null", "-"))
